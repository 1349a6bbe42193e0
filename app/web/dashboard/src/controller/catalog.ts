/** Where in the picture a template stands: its icon shows that. */
type Area = 'corner' | 'third' | 'strip' | 'middle' | 'full';

interface CatalogEntry {
  /** The name of the template's folder. */
  id: string;
  /**
   * What people read; it may differ from the id, as with "RU3-Solid-QR" and "QR Solid".
   */
  label: string;
  area: Area;
}

const entry = (id: string, label: string, area: Area): CatalogEntry => ({ id, label, area });

/**
 * The order here is that of the buttons and of the insert dialog's choices. Ids are React keys, so
 * each may stand here once, and the dialog starts with "Bug", which therefore has to remain.
 */
export const TEMPLATE_CATALOG = [
  entry('Bug', 'Bug', 'corner'),
  entry('Clock', 'Clock', 'corner'),
  entry('Confetti', 'Confetti', 'full'),
  entry('End', 'End', 'full'),
  entry('Headline', 'Headline', 'strip'),
  entry('RU3', 'Lower Third', 'third'),
  entry('RU3-2Row', 'Lower Third (2 Row)', 'third'),
  entry('RU3-Solid', 'Lower Third (Solid)', 'third'),
  entry('RU3-Solid-QR', 'QR Solid', 'third'),
  entry('Solid-Time', 'Solid Time', 'third'),
  entry('NewsBox', 'News Box', 'middle'),
  entry('QR-Barcode', 'QR Barcode', 'middle'),
  entry('Spotlight', 'Spotlight', 'middle'),
  entry('Start', 'Start', 'full'),
  entry('Ticker', 'Ticker', 'strip'),
  entry('Weather', 'Weather', 'third'),
];

/**
 * `newRow` gives each row "bottom-left", so that id has to stay among these.
 */
export const PLACEMENT_OPTIONS = [
  { id: 'bottom-left', label: 'Bottom Left' },
  { id: 'bottom-right', label: 'Bottom Right' },
  { id: 'top-left', label: 'Top Left' },
  { id: 'top-right', label: 'Top Right' },
  { id: 'center', label: 'Center' },
];
