import { isFieldName } from '../../../shared/designer/document.ts';
import {
  type Layout,
  SIMPLE_COLOURS,
  SIMPLE_DURATION,
  type SimpleField,
  type SimpleGraphic,
} from '../../../shared/designer/simpleGraphic.ts';
import { slugify } from '../../../shared/designer/slug.ts';

/** The short form as it is filled in. */
export interface Form {
  name: string;
  lines: Line[];
  colours: Pick<SimpleGraphic, 'accentColor' | 'backgroundColor' | 'textColor'>;
  layout: Layout;
  seconds: number;
}

export interface Line {
  key: number;
  /** What the operator reads beside the field. */
  label: string;
  /** What stands there until somebody types something else. */
  text: string;
}

export const newForm = (): Form => ({
  name: '',
  lines: [
    { key: 1, label: 'Name', text: 'Name Surname' },
    { key: 2, label: 'Role', text: 'What they do' },
  ],
  colours: { ...SIMPLE_COLOURS },
  layout: 'lower-third',
  seconds: SIMPLE_DURATION,
});

export const graphicOf = ({ lines, colours, layout }: Form): SimpleGraphic => ({
  fields: fieldsOf(lines),
  ...colours,
  layout,
});

/** Fields are named after their labels; one without Latin letters, or with a name that is taken, after its line. */
function fieldsOf(lines: Line[]): SimpleField[] {
  const taken = new Set<string>();
  return lines.map(({ label, text }, i) => {
    const names = [slugify(label).replaceAll('-', '_'), `line_${i + 1}`, `line_${i + 1}_`];
    const name = names.find((each) => isFieldName(each) && !taken.has(each))!;
    taken.add(name);
    return { name, title: label.trim() || `Line ${i + 1}`, default: text };
  });
}
