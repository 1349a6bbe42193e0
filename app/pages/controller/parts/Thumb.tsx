import type { Template } from '../model/templates.ts';
import { Place } from './Place.tsx';

/** What a template looks like: its own picture, else the spot where it stands. */
export function Thumb({ template }: { template: Template }) {
  const { thumbnails, manifestUrl } = template.templateDescriptor ?? {};
  const file = thumbnails?.[0]?.file;
  return (
    <div className="mon thumb">
      {file && manifestUrl ? (
        <img src={new URL(file, new URL(manifestUrl, location.origin)).href} alt="" loading="lazy" draggable={false} />
      ) : (
        <Place placement={template.defaultPlacement} template={template} />
      )}
    </div>
  );
}
