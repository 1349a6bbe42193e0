/** The website's contact messages and the mail desk. */
export const mailTables = `
CREATE TABLE IF NOT EXISTS contacts (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL,
  email TEXT NOT NULL,
  message TEXT NOT NULL,
  is_read INTEGER DEFAULT 0,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS mail_accounts (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL,
  email TEXT NOT NULL COLLATE NOCASE UNIQUE,
  display_name TEXT,
  reply_to TEXT,
  smtp_host TEXT NOT NULL,
  smtp_port INTEGER NOT NULL DEFAULT 587,
  smtp_secure INTEGER NOT NULL DEFAULT 0,
  smtp_user TEXT NOT NULL,
  smtp_password_encrypted TEXT NOT NULL,
  imap_host TEXT,
  imap_port INTEGER DEFAULT 993,
  imap_secure INTEGER NOT NULL DEFAULT 1,
  imap_user TEXT,
  imap_password_encrypted TEXT,
  imap_mailbox TEXT NOT NULL DEFAULT 'INBOX',
  is_default INTEGER NOT NULL DEFAULT 0,
  is_enabled INTEGER NOT NULL DEFAULT 1,
  last_tested_at DATETIME,
  last_sync_at DATETIME,
  last_sync_error TEXT,
  synced_mailbox TEXT,
  synced_to INTEGER,
  missing_mails TEXT NOT NULL DEFAULT '[]',
  created_by INTEGER REFERENCES users(id) ON DELETE SET NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS mail_microsoft_credentials (
  account_id INTEGER PRIMARY KEY REFERENCES mail_accounts(id) ON DELETE CASCADE,
  refresh_token_encrypted TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS mail_templates (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL COLLATE NOCASE UNIQUE,
  subject TEXT NOT NULL,
  html_body TEXT NOT NULL,
  text_body TEXT,
  created_by INTEGER REFERENCES users(id) ON DELETE SET NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS mail_campaigns (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  account_id INTEGER NOT NULL REFERENCES mail_accounts(id) ON DELETE RESTRICT,
  template_id INTEGER REFERENCES mail_templates(id) ON DELETE SET NULL,
  name TEXT NOT NULL,
  subject TEXT NOT NULL,
  html_body TEXT NOT NULL,
  text_body TEXT,
  audience_key TEXT NOT NULL DEFAULT 'custom',
  status TEXT NOT NULL DEFAULT 'queued',
  total_count INTEGER NOT NULL DEFAULT 0,
  sent_count INTEGER NOT NULL DEFAULT 0,
  failed_count INTEGER NOT NULL DEFAULT 0,
  suppressed_count INTEGER NOT NULL DEFAULT 0,
  waits_for TEXT,
  created_by INTEGER REFERENCES users(id) ON DELETE SET NULL,
  started_at DATETIME,
  completed_at DATETIME,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS mail_campaign_recipients (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  campaign_id INTEGER NOT NULL REFERENCES mail_campaigns(id) ON DELETE CASCADE,
  email TEXT NOT NULL COLLATE NOCASE,
  name TEXT,
  status TEXT NOT NULL DEFAULT 'queued',
  attempts INTEGER NOT NULL DEFAULT 0,
  provider_message_id TEXT,
  error TEXT,
  unsubscribe_token TEXT NOT NULL UNIQUE,
  sent_at DATETIME,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE(campaign_id, email)
);

CREATE TABLE IF NOT EXISTS mail_suppressions (
  email TEXT PRIMARY KEY COLLATE NOCASE,
  reason TEXT NOT NULL DEFAULT 'unsubscribed',
  source TEXT,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS mail_messages (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  account_id INTEGER REFERENCES mail_accounts(id) ON DELETE SET NULL,
  contact_id INTEGER REFERENCES contacts(id) ON DELETE SET NULL,
  campaign_id INTEGER REFERENCES mail_campaigns(id) ON DELETE SET NULL,
  campaign_recipient_id INTEGER REFERENCES mail_campaign_recipients(id) ON DELETE SET NULL,
  direction TEXT NOT NULL CHECK(direction IN ('inbound', 'outbound')),
  mailbox TEXT,
  imap_uid INTEGER,
  message_id TEXT,
  in_reply_to TEXT,
  references_json TEXT,
  thread_key TEXT NOT NULL,
  from_name TEXT,
  from_email TEXT,
  to_json TEXT NOT NULL DEFAULT '[]',
  cc_json TEXT NOT NULL DEFAULT '[]',
  reply_to_email TEXT,
  subject TEXT NOT NULL DEFAULT '',
  text_body TEXT,
  html_body TEXT,
  is_read INTEGER NOT NULL DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'received',
  error TEXT,
  provider_response_json TEXT,
  received_at DATETIME,
  sent_at DATETIME,
  created_by INTEGER REFERENCES users(id) ON DELETE SET NULL,
  created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
  UNIQUE(account_id, mailbox, imap_uid)
);
`;

/**
 * A partial index helps only a query whose conditions imply its `WHERE`: one on `thread_key` must
 * also ask for outbound and sent to use the sent index. Arrival falls back to `created_at` when
 * `received_at` is null, and a query has to spell the same `coalesce` in that order. The `IS NOT
 * NULL` indexes leave out rows without an author, campaign or reader, yet still serve `created_by
 * = ?`, since equality never matches null. `contacts.email` has no `NOCASE`, unlike the address in
 * `mail_accounts`, so a lookup regardless of case must compare `lower(email)` to reach its index.
 */
export const mailIndexes = `
CREATE INDEX IF NOT EXISTS idx_mail_accounts_enabled ON mail_accounts(is_enabled, is_default);
CREATE INDEX IF NOT EXISTS idx_mail_campaigns_created ON mail_campaigns(created_at DESC);
CREATE INDEX IF NOT EXISTS idx_mail_campaign_recipients_status ON mail_campaign_recipients(campaign_id, status);
CREATE INDEX IF NOT EXISTS idx_mail_messages_inbox ON mail_messages(direction, received_at DESC, created_at DESC);
CREATE INDEX IF NOT EXISTS idx_mail_messages_thread ON mail_messages(thread_key, created_at ASC);
CREATE INDEX IF NOT EXISTS idx_mail_messages_contact ON mail_messages(contact_id, created_at ASC);
CREATE INDEX IF NOT EXISTS idx_mail_messages_message_id ON mail_messages(message_id);
CREATE INDEX IF NOT EXISTS idx_mail_messages_unread ON mail_messages(direction, is_read);
CREATE INDEX IF NOT EXISTS idx_mail_messages_sent ON mail_messages(thread_key)
  WHERE direction = 'outbound' AND status = 'sent';
CREATE INDEX IF NOT EXISTS idx_mail_messages_arrival ON mail_messages(coalesce(received_at, created_at))
  WHERE direction = 'inbound';
-- An account that is deleted is looked for in everything that it may have written.
CREATE INDEX IF NOT EXISTS idx_mail_messages_author ON mail_messages(created_by) WHERE created_by IS NOT NULL;
CREATE INDEX IF NOT EXISTS idx_mail_campaigns_author ON mail_campaigns(created_by) WHERE created_by IS NOT NULL;
CREATE INDEX IF NOT EXISTS idx_mail_accounts_author ON mail_accounts(created_by);
CREATE INDEX IF NOT EXISTS idx_mail_templates_author ON mail_templates(created_by);
-- The same for a broadcast and its readers.
CREATE INDEX IF NOT EXISTS idx_mail_messages_campaign ON mail_messages(campaign_id) WHERE campaign_id IS NOT NULL;
CREATE INDEX IF NOT EXISTS idx_mail_messages_reader ON mail_messages(campaign_recipient_id)
  WHERE campaign_recipient_id IS NOT NULL;
CREATE INDEX IF NOT EXISTS idx_contacts_arrival ON contacts(created_at);
CREATE INDEX IF NOT EXISTS idx_contacts_address ON contacts(lower(email));
`;
