/*
 * Offers the graphics of the library, found by name, to be shown inside this one. The same sheet
 * adds a layer and changes what a layer shows: `layer` decides which. Either way, `shownTemplate`
 * makes the layer's values out of the chosen template.
 */
import { useEffect, useState } from 'react';
import { CANVAS } from '../../../../shared/designer/document.ts';
import { wordsOf } from '../../../shared/api.ts';
import { draw, setLayer } from '../state/edits.ts';
import { library } from '../state/library.ts';
import { Shelf, Thing } from './Shelf.tsx';
import { readTemplates, shownTemplate, type Template, thumbnailOf } from './templates.ts';

/** Graphics to show inside this one; for a layer that shows one already, another. */
export function TemplateShelf({ layer, done }: { layer?: string; done?: () => void }) {
  const [templates, setTemplates] = useState<Template[]>([]);
  const [problem, setProblem] = useState('');
  const [wanted, setWanted] = useState('');
  const slug = library.use((state) => state.slug);
  useEffect(() => {
    readTemplates().then(setTemplates, (error) => setProblem(wordsOf(error)));
  }, []);
  // With a layer given, no box is passed along, so the new graphic takes the place and size of the
  // old one. Otherwise the new layer covers the whole canvas. Where `done` is given, it lets the
  // opener close the sheet.
  const take = (template: Template) => {
    if (layer) setLayer(layer, shownTemplate(template));
    else draw('template', { x: 0, y: 0, ...CANVAS, roundness: 0 }, shownTemplate(template));
    done?.();
  };
  // A graphic can't show itself.
  const isOwn = ({ templateDescriptor }: Template) => {
    // The folder that holds the manifest is compared with the slug:
    // "/UserTemplates/news/manifest.json" gives "news". The beginning is checked as well, as a
    // folder elsewhere may have the same name. A template without a manifest isn't taken for this
    // one.
    const address = templateDescriptor?.manifestUrl ?? '';
    return address.startsWith('/UserTemplates/') && address.split('/').at(-2) === slug;
  };
  const found = templates.filter(
    (template) => !isOwn(template) && template.name.toLowerCase().includes(wanted.trim().toLowerCase()),
  );
  return (
    <Shelf what="a template" hint="Its fields become fields of this graphic" wanted={wanted} setWanted={setWanted}>
      {problem && <p className="warn">▲ {problem}</p>}
      {found.map((template) => (
        <Thing
          key={template.filename}
          name={template.name}
          picture={thumbnailOf(template)}
          take={() => take(template)}
        />
      ))}
    </Shelf>
  );
}
