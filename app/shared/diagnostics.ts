export const DIAGNOSTIC_LEVELS = ['info', 'warning', 'error'] as const;

/** One thing that the operator should know about. */
export interface DiagnosticEntry {
  id: string;
  timestamp: string;
  level: (typeof DIAGNOSTIC_LEVELS)[number];
  area: string;
  code: string;
  title: string;
  message: string;
  suggestion: string;
  details: unknown;
}
