/*
 * Gives each kind of thing its icon; the Record type makes a kind without one a type error.
 */
import { Box, BrickWall, type LucideIcon, PanelTop, PersonStanding, Spotlight, Video } from 'lucide-react';
import type { Kind } from './plan.ts';

export const ICONS: Record<Kind, LucideIcon> = {
  camera: Video,
  light: Spotlight,
  desk: PanelTop,
  person: PersonStanding,
  wall: BrickWall,
  model: Box,
};
