import { isRecord } from '../../utils/looseValues.ts';

/**
 * Many templates write their fields as HTML. Whoever could play a visitor's own ones to him would run scripts with his
 * session. The letters alone are compared, so no spelling of the address gets around it.
 */
export function namesUploadedTemplate({ template, templateDescriptor }: Record<string, unknown>): boolean {
  const manifest = isRecord(templateDescriptor) ? templateDescriptor.manifestUrl : undefined;
  return /usertemplates/i.test(JSON.stringify([template, manifest]).replace(/\\.|[^a-z]/gi, ''));
}
