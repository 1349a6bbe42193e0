/*
 * Ties each drawing tool to its label, its icon and, for four of them, a letter key.
 */
import {
  Circle,
  Film,
  Image,
  LayoutTemplate,
  type LucideIcon,
  MousePointer2,
  RectangleHorizontal,
  Type,
} from 'lucide-react';
import type { Tool } from './state/board.ts';

export const TOOLS: readonly (readonly [tool: Tool, name: string, icon: LucideIcon, key?: string])[] = [
  ['select', 'Select', MousePointer2, 'v'],
  ['text', 'Text', Type, 't'],
  ['rect', 'Rectangle', RectangleHorizontal, 'r'],
  ['ellipse', 'Ellipse', Circle, 'e'],
  ['image', 'Image', Image],
  ['template', 'Template', LayoutTemplate],
  ['video', 'Footage', Film],
];

/**
 * The `!` rests on TOOLS having a row for the tool; one without a row throws here.
 */
export const iconOf = (tool: Tool): LucideIcon => TOOLS.find(([name]) => name === tool)![2];
