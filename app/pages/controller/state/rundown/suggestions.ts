import { useEffect, useState } from 'react';
import { get, post } from '../../../shared/api.ts';
import { attempt } from '../../../shared/notices.ts';

export interface Suggestions {
  /** What to offer for an empty field, by its name. */
  texts: Readonly<Record<string, string>>;
  keep(field: string, text: string): void;
}

/** The texts that the operator wants offered in new rows of a template. */
export function useSuggestions(template: string): Suggestions {
  const [texts, setTexts] = useState<Record<string, string>>({});
  useEffect(() => {
    let current = true;
    const path = `/api/field-suggestions/${encodeURIComponent(template)}`;
    get<{ suggestions: Record<string, string> }>(path).then(
      ({ suggestions }) => current && setTexts(suggestions),
      () => {}, // a field works without
    );
    return () => {
      current = false;
    };
  }, [template]);
  const keep = async (field_name: string, suggestion_text: string) => {
    const suggestion = { template, field_name, suggestion_text };
    if (await attempt('The text was not kept', () => post('/api/field-suggestions', suggestion))) {
      setTexts((before) => ({ ...before, [field_name]: suggestion_text }));
    }
  };
  return { texts, keep };
}
