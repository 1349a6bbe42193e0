import { parseSourceToPairs } from '../services/dataSources/sourcePairs.ts';
import { examineGraphic } from '../services/templates/examineGraphic.ts';
import { OgrafValidationService } from '../services/templates/OgrafValidationService.ts';

/** Everything that the parser reads. Input and results are copied on their way. */
export const tasks = {
  sourcePairs: parseSourceToPairs,
  graphic: (manifestPath: string, schemaUrl: string) =>
    examineGraphic(manifestPath, new OgrafValidationService({ schemaUrl })),
};

export type Tasks = typeof tasks;
export interface Order {
  type: 'parse';
  task: keyof Tasks;
  input: unknown[];
}
export type Report = { result: unknown } | { error: string };
