import type { Click } from '../desk/clicks.ts';

export const SENDER_CLICKS: Click[] = [];

export function bindSenders(): void {}

export const loadAccounts = async () => true;

export const syncMail = async (_accountId?: string) => true;
