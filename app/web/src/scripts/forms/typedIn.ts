type Field = HTMLInputElement | HTMLTextAreaElement;

/** What stands in the page's fields, exactly as typed; nothing when the page lacks one of them. */
export function typedIn<Id extends string>(...ids: Id[]): Record<Id, string> | undefined {
  const fields = ids.map((id) => [id, document.getElementById(id) as Field | null] as const);
  const missing = fields.filter(([, field]) => !field).map(([id]) => id);
  if (!missing.length) return Object.fromEntries(fields.map(([id, field]) => [id, field?.value])) as Record<Id, string>;
  console.error('The page has no such field:', ...missing);
}
