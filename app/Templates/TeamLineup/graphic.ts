/*
 * Builds a list of player plates from f2 and a bench from f3, one item for each player. run treats
 * them differently: lineUp compares the plates with the new list one by one, while the bench is
 * emptied and seated anew as a whole. Both get their rows from addRow, and write puts number and
 * name into a row.
 */
import { discard } from '../../graphics/endless.ts';
import { fitText } from '../../graphics/fitText.ts';
import { Graphic } from '../../graphics/Graphic.ts';
import { itemsOf } from '../../graphics/items.ts';
import { announce, enter, exchange, leave } from '../../graphics/motion.ts';
import styles from './graphic.css?inline';
import manifest from './TeamLineup.ograf.json';

/** So many players stand in one column. */
const COLUMN = 11;
/** How long each waits for the one before, in milliseconds. */
const FOLLOWS = 55;

/**
 * Whatever else changes in these two markups, write needs a .number and a .name in each.
 */
const ON_PLATE = `<div class="key"><span class="number upright"></span><i class="spark"></i></div>
  <span class="name move" data-fit="480"></span>`;
const ON_BENCH = `<span class="number upright"></span><span class="name" data-fit="400"></span>`;

/** Who plays, each on a plate with the number in its key, and who is on the bench. */
export default class TeamLineup extends Graphic {
  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate team">
          <div class="key"><i class="spark"></i></div>
          <span class="title move" data-field="f0" data-fit="900"></span>
          <span class="note move" data-field="f1" data-fit="420"></span>
        </div>
        <div class="players" data-run="f2"></div>
        <div class="plate bench" data-after="${COLUMN * FOLLOWS}">
          <div class="heading move" data-field="f4" data-fit="400"></div>
          <div class="substitutes move" data-run="f3"></div>
        </div>
      </div>`,
    );
  }

  protected override run(isNew: (field: string) => boolean, live: boolean) {
    if (isNew('f2')) lineUp(this.find('.players'), itemsOf(this.text('f2')), live);
    if (!isNew('f3')) return;
    const bench = this.find('.substitutes');
    const seat = () => {
      bench.replaceChildren();
      for (const player of itemsOf(this.text('f3'))) addRow(bench, 'substitute', ON_BENCH, player);
    };
    if (live) exchange(bench, seat);
    else seat();
  }
}

/** Gives each player a plate. On air only those move who are new. */
function lineUp(list: HTMLElement, players: string[], live: boolean) {
  // Eleven players stay in one column of 11 rows; with twelve there are two columns, and the rows
  // drop to 6.
  const columns = Math.ceil(players.length / COLUMN);
  list.style.setProperty('--rows', String(Math.ceil(players.length / columns)));
  const plates = [...list.children] as HTMLElement[];
  for (const [i, player] of players.entries()) {
    const plate = plates[i];
    if (!plate) {
      const another = addRow(list, 'plate', ON_PLATE, player);
      // The first plate gets 100 ms, the second 155, the eleventh 650.
      another.dataset.after = String(100 + i * FOLLOWS);
      if (live) enter(another);
    } else if (!live) write(plate, player);
    else if (plate.dataset.player !== player) {
      // write is left to exchange, so that number, name and the data-player mark change together.
      exchange(plate.querySelector('.name')!, () => write(plate, player));
      announce(plate);
    }
  }
  // plates was read before any row was added, so this slice holds only old ones: with 12 plates
  // and 11 players, just the last. On air a plate stays in the list until it has left.
  for (const plate of plates.slice(players.length)) {
    if (live) leave(plate, new Map())[0]!.onfinish = () => discard(plate);
    else discard(plate);
  }
}

function addRow(list: HTMLElement, kind: string, markup: string, player: string): HTMLElement {
  const row = list.appendChild(document.createElement('div'));
  row.className = kind;
  row.innerHTML = markup;
  write(row, player);
  return row;
}

/** A player, such as "10 Ada Nkemelu". */
function write(row: HTMLElement, player: string) {
  // "7. Ada" gives 7 and Ada; "Ada" alone gives an empty number, and four digits in front count as
  // part of the name. The text must not be empty, or there is no match to take apart.
  const [, number = '', name = ''] = /^(?:(\p{Nd}{1,3})[.):]?\s+)?(.+)$/u.exec(player)!;
  row.dataset.player = player;
  row.querySelector('.number')!.textContent = number;
  fitText(row.querySelector('.name')!, name);
}
