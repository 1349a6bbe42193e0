export interface DeskSender {
  id: number;
}
