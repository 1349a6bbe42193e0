import type { Click } from '../desk/clicks.ts';

export const BROADCAST_CLICKS: Click[] = [];

export function bindBroadcasts(): void {}

export const loadAudiences = async () => true;

export const loadCampaigns = async () => true;
