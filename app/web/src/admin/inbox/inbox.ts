import type { Click } from '../desk/clicks.ts';

export const INBOX_CLICKS: Click[] = [];

export function bindInbox(): void {}

export const loadOverview = async () => true;

export const loadInbox = async () => true;
