export interface FieldSchema {
  type?: string;
  /** Of a list, what its items are; of an object, its parts. */
  items?: FieldSchema;
  properties?: Record<string, FieldSchema>;
  required?: string[];
  /** Not worth a word where rows are told apart. */
  hidden?: boolean;
  /** Where it stands in a form: the lower, the sooner. */
  order?: number;
  title?: string;
  label?: string;
  description?: string;
  examples?: unknown[];
  default?: unknown;
  enum?: unknown[];
  pattern?: string;
  minLength?: number;
  format?: string;
  gddType?: string;
  /** Of a placement: how many pixels the graphic covers from there. What else stands on them makes room for it. */
  v_width?: number;
  v_height?: number;
  /** Of all fields: how wide the graphic shows the station's logo, if it does. */
  v_logo_width?: number;
  gddOptions?: { labels?: Record<string, string> };
}

export interface Field {
  /** The key that carries it in rows, and in commands unless it is a part of an object. */
  name: string;
  /** Its name in the graphic's data; of a part, after those of the objects around it. */
  path: string[];
  label: string;
  hint?: string;
  /** What an empty text asks for, such as "Name here". It never goes on air. */
  prompt?: string;
  /** The graphic shows nothing as long as all such fields are empty. */
  needed?: boolean;
  /** What a new row starts with. */
  initial: unknown;
  /** It doesn't belong among the words on a row. */
  hidden?: boolean;
  kind: 'text' | 'lines' | 'list' | 'number' | 'switch' | 'choice' | 'colour';
  /** Of a colour that can be seen through. */
  sheer?: boolean;
  /** The graphic is given no empty text, but none. */
  optional?: boolean;
  items?: FieldSchema;
  choices?: { value: unknown; label: string }[];
}
