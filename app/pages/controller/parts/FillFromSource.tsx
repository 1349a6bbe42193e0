import type { Row } from '../model/rundown.ts';
import type { Template } from '../model/templates.ts';

export const FillFromSource = (_: { row: Row; template: Template | undefined }) => null;
