import { readFileSync, statSync } from 'node:fs';
import { isRecord } from '../utils/looseValues.ts';
import { issue, moduleFile, type ValidationIssue } from './manifestRules.ts';

export const REQUIRED_GRAPHIC_METHODS = ['load', 'dispose', 'playAction', 'stopAction', 'updateAction', 'customAction'];
export const REQUIRED_NON_REAL_TIME_METHODS = ['goToTime', 'setActionsSchedule'];

// The second form is what bundlers write. Neither may cost more than one pass over a hostile text.
const DEFAULT_EXPORT = /export\s+default\s+[A-Za-z_$]|export\s*\{[^{}]*\bas\s+default\b/;
const ELEMENT_CLASS = /extends\s+HTMLElement\b/;

const LARGEST_MODULE = 64 * 1024 * 1024;

const error = (rule: string, message: string) => issue('error', `module.${rule}`, '/main', message);

/** What the text of a graphic's module lacks. Nothing of it is run; a module that can't be found has no issues here. */
export function moduleIssues(manifest: unknown, resourceRoot: string | undefined): ValidationIssue[] {
  if (!isRecord(manifest) || typeof manifest.main !== 'string' || !resourceRoot) return [];
  const file = moduleFile(manifest.main, resourceRoot);
  if (!file) return [];
  if (statSync(file).size > LARGEST_MODULE) throw new Error('The module is larger than 64 MB');
  return sourceIssues(readFileSync(file, 'utf8'), manifest.supportsNonRealTime === true);
}

function sourceIssues(source: string, nonRealTime: boolean): ValidationIssue[] {
  const issues: ValidationIssue[] = [];
  if (!DEFAULT_EXPORT.test(source)) {
    issues.push(error('default_export', 'Graphic module must default-export its Web Component class.'));
  }
  if (!ELEMENT_CLASS.test(source)) {
    issues.push(error('html_element', 'Default Graphic class must extend HTMLElement.'));
  }
  const methods = [...REQUIRED_GRAPHIC_METHODS, ...(nonRealTime ? REQUIRED_NON_REAL_TIME_METHODS : [])];
  const missing = methods.filter((method) => !new RegExp(`${method}\\s*\\(`).test(source));
  return [...issues, ...missing.map((name) => error('required_method', `Graphic module must implement ${name}().`))];
}
