/** An address that fills fields with live values, and how its pairs belong to the fields of each template. */
export interface Source {
  id: number;
  name: string;
  url: string;
  config: SourceConfig | null;
}

export interface SourceConfig {
  /** Pair name by field, by template file name. */
  presets?: Record<string, Mapping>;
}

export type Mapping = Readonly<Record<string, string>>;
export type Pairs = Readonly<Record<string, string>>;

/** The values that a mapping gives now; fields without a pair stay as they are. */
export function filled(mapping: Mapping, pairs: Pairs): Record<string, string> {
  const found = Object.entries(mapping).filter(([, pair]) => pair in pairs);
  return Object.fromEntries(found.map(([field, pair]) => [field, pairs[pair]!]));
}

export const withPreset = (config: SourceConfig | null, template: string, mapping: Mapping): SourceConfig => ({
  ...config,
  presets: { ...config?.presets, [template]: mapping },
});
