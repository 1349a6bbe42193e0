/*
 * Works out why a rundown row can't be played and puts it into words for the operator. A shorter
 * check finds what is broken in the row's clip, switcher or template; a wider one first turns down
 * notes and rows that lack their desktop, then asks the shorter one, then looks for what is still
 * to be filled in. The first reason found is the answer, so the order of the checks decides what
 * is read. No reason at all comes out as null or undefined.
 */
import { fileKey } from '../../shared/media/files.ts';
import { clipIn } from './clip.ts';
import { cutIn, meantBy } from './cut.ts';
import { nameOf } from './names.ts';
import { addressIn } from './page.ts';
import { keyOf, needsDesktop, type Row, typeOf } from './rundown.ts';
import { namedIn, type Scene } from './scene.ts';
import { missingIn } from './templates.ts';

type FaultScene = Pick<Scene, 'templates' | 'faults'> & Partial<Pick<Scene, 'switchers' | 'desktop'>>;

/** Why a row can't be played, or nothing. */
export function faultOf(row: Row, { templates, faults, switchers, desktop }: FaultScene): string | null {
  const type = typeOf(row);
  if (type === 'clip') return faults.get(fileKey(clipIn(row))) ?? null;
  if (type === 'cut') return desktop && switchers && !meantBy(cutIn(row), switchers) ? 'No switcher' : null;
  if (type !== 'graphic') return null;
  const template = templates.get(row.template);
  if (!template) return 'No template';
  const { realTime, nonRealTime } = template.templateDescriptor?.capabilities ?? {};
  // A template that names neither ability passes; refused is one that has `nonRealTime` without
  // `realTime`.
  return nonRealTime && !realTime ? 'Not made to be played live' : null;
}

/** The same in the words of its key, and what it lacks. */
export function hindranceOf(row: Row, scene: Scene): string | undefined {
  const template = scene.templates.get(row.template);
  const type = typeOf(row);
  if (type === 'note') return 'A note has no graphic';
  if (needsDesktop(row) && !scene.desktop)
    return type === 'page' ? 'Only a desktop shows web pages' : 'Only a desktop cuts switchers';
  const fault = faultOf(row, scene);
  if (fault) return `${namedIn(scene, keyOf(row))}: ${fault.toLowerCase()}`;
  if (type === 'cut') return cutHindrance(row, scene);
  const missing = type === 'page' && !addressIn(row) ? 'address' : missingIn(row, template)?.label.toLowerCase();
  return missing && `No ${missing} yet: ${nameOf(row, template)}`;
}

function cutHindrance(row: Row, { desktop }: Scene): string | undefined {
  const { choice } = cutIn(row);
  // Asked before the choice, since a cut that is being built waits for its outcome.
  if (desktop?.outcomes[keyOf(row)]?.state === 'building') return `${choice.name} is being built`;
  return choice.id ? undefined : 'No input chosen';
}
