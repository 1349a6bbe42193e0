import { randomId } from '../../../../pages/shared/randomId.ts';

export type RenderTarget = '1' | '2';

/** What somebody types: the name, the title, and a third that no row shows. */
export interface RowFields {
  f0: string;
  f1: string;
  f2: string;
}

export interface ControllerRow {
  id: string;
  /** The id of its entry in the catalogue. */
  template: string;
  fields: RowFields;
  renderTarget: RenderTarget;
  isPlaying: boolean;
  /** In seconds. */
  duration: number;
  placement: string;
  isLinked: boolean;
}

export const newRow = (template: string, name = ''): ControllerRow => ({
  id: randomId(),
  template,
  fields: { f0: name, f1: '', f2: '' },
  renderTarget: '1',
  isPlaying: false,
  duration: 5,
  placement: 'bottom-left',
  isLinked: false,
});
