import { cutIn } from './cut.ts';
import { addressIn } from './page.ts';
import { keyOf, needsDesktop, type Row, typeOf } from './rundown.ts';
import { namedIn, type Scene } from './scene.ts';
import { faultOf, missingIn, nameOf } from './templates.ts';

/** Why a row can't be played, in the words of its key. */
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
  if (desktop?.outcomes[keyOf(row)]?.state === 'building') return `${choice.name} is being built`;
  return choice.id ? undefined : 'No input chosen';
}
