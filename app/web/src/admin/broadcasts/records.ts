/** What the broadcasts and templates views keep of the server's answers. */
export interface DeskAudience {
  id: string;
}
export interface DeskTemplate {
  id: number;
}
export interface DeskCampaign {
  id: number;
}
export interface EmailBlock {
  id: string;
}
