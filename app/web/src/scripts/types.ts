/** An account, as the account routes send it. */
export interface User {
  id: number;
  email: string;
  name?: string;
  is_admin: boolean;
  created_at: string;
  last_login?: string;
}

/** A message from the contact page. */
export interface Contact {
  id: number;
  name: string;
  email: string;
  message: string;
  is_read: boolean;
  created_at: string;
}

export type ApiResponse<Payload = Record<string, unknown>> = { success: boolean; error?: string } & Payload;
