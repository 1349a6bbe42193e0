import type { Click } from '../desk/clicks.ts';

export const TEMPLATE_CLICKS: Click[] = [];

export function bindTemplates(): void {}

export const loadTemplates = async () => true;
