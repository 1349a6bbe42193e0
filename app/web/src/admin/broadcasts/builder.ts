import type { Click } from '../desk/clicks.ts';

export const BUILDER_CLICKS: Click[] = [];

/** The first e-mail on the canvas. */
export function startBuilder(): void {}
