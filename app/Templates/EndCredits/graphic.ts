import { directionOf } from '../../graphics/direction.ts';
import { empty } from '../../graphics/endless.ts';
import { Graphic } from '../../graphics/Graphic.ts';
import { sendRings } from '../../graphics/rings.ts';
import manifest from './End-Credits.ograf.json';
import styles from './graphic.css?inline';
import { roll } from './roll.ts';

/** Everybody who made the programme: the names rise, and the rings go home. */
export default class EndCredits extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="plate full">
        <div class="sea" data-run="sea"></div>
        <div class="sun"><i class="spark"></i></div>
        <div class="move">
          <div class="credits">
            <div class="programme" data-field="f0" data-fit="1100 3 80"></div>
            <div data-run="f1"></div>
            <div class="last upright"></div>
          </div>
        </div>
      </div>`,
    );
  }

  protected override run(isNew: (field: string) => boolean, live: boolean) {
    const sea = this.find('.sea');
    if (!sea.childElementCount) sendRings(sea, 380 / 2220, 'reverse');
    if (!['f0', 'f1', 'f2'].some(isNew)) return;
    const names = this.find('[data-run=f1]');
    empty(names);
    names.append(...pages(this.text('f1').split('\n')));
    write(this.find('.last'), this.text('f2'));
    roll(this.find('.credits'), [...names.children] as HTMLElement[], live);
  }
}

/** So many lines come and go together. */
const PAGE = 12;

function pages(lines: string[]): HTMLElement[] {
  return Array.from({ length: Math.ceil(lines.length / PAGE) }, (_, i) => {
    const page = document.createElement('div');
    page.className = 'page';
    page.append(...lines.slice(i * PAGE, (i + 1) * PAGE).map(credit));
    return page;
  });
}

/** "Camera: Ada Nkemelu", two cells of a spreadsheet, another name, or nothing for a gap. A colon in an address parts nothing. */
function credit(text: string): HTMLElement {
  const [, role = '', name = text] = /^([^:：\t]*)[:：\t](?!\/\/)(.*)$/.exec(text) ?? [];
  const line = document.createElement('div');
  line.className = 'credit';
  line.innerHTML = '<span class="role upright"></span><span class="name upright"></span>';
  write(line.firstElementChild as HTMLElement, role.trim());
  write(line.lastElementChild as HTMLElement, name.trim());
  return line;
}

/** It may take as many lines as it needs. */
function write(element: HTMLElement, text: string) {
  element.dir = directionOf(text);
  element.textContent = text;
}
