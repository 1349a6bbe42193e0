export interface DeskMessage {
  id: number;
}
