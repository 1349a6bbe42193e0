import { bench } from './bench.ts';
import { Drawing } from './drawing/Drawing.tsx';
import { ShortForm } from './form/ShortForm.tsx';

/** A bench for making graphics: each way of making one is a view of its own, which fills the page. */
export function Designer() {
  const { work, turn } = bench.use((state) => state);
  return work.view === 'form' ? <ShortForm key={turn} /> : <Drawing key={turn} graphic={work.graphic} />;
}
