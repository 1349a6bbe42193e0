/*
 * Shows one output: its tally, its picture, lines for what is on it or about to come, and its
 * health. `Output` gathers what is on air with music and open microphones, and `upcoming` adds the
 * next rows of running timelines. The seats in the ref carry over from one drawing to the next, so
 * that a thing keeps its line while others come and go. `isSeenOn` holds what was sent against
 * what the output reports, from which the tally learns that something is late.
 */
import { Mic } from 'lucide-react';
import { useRef } from 'react';
import { endOf, type Output as Id, isWebPage, type OnAir, outputsOf } from '../../../shared/air.ts';
import { isSeen } from '../../../shared/media.ts';
import type { PictureReport } from '../../../shared/protocol.ts';
import { players, timesOf } from '../../shared/musicPlayers.ts';
import { usePassed, useSteadyNow } from '../../shared/now.ts';
import { seat, withComing } from '../../shared/seats.ts';
import { clock } from '../../shared/time.ts';
import { keyOf, type Row, typeOf } from '../model/rundown.ts';
import { rowsInOrder, type Scene, titleIn } from '../model/scene.ts';
import { seenIn, tallyOf } from '../model/tally.ts';
import { startTime } from '../model/timeline.ts';
import { desk } from '../state/desk.ts';
import { openPlayer, PLAYER_KEY, playerOn } from '../state/devices/music.ts';
import { isMusicHeard, openMicrophones, openMixer, outputs } from '../state/devices/outputs.ts';
import { select } from '../state/rundown/selection.ts';
import { OutputHealth } from './OutputHealth.tsx';
import { OutputPicture } from './OutputPicture.tsx';
import { TimeLeft, TimeTo } from './State.tsx';

/** Lines below the picture. */
const LINES = 3;
/** Stand for music and open microphones among the keys of what is on air. */
const MUSIC = '♪';
/**
 * Both share the seats with the keys of rows, so they must differ from any of those.
 */
const MICROPHONES = 'microphones';
/** A graphic that takes longer than this to appear is missed on the picture. */
const LOADING_MS = 1500;

export function Output({ output }: { output: Id }) {
  const state = desk.use((all) => all);
  const onAir = [...state.air].filter(([, item]) => item.outputs.includes(output));
  const soon = upcoming(state, output);
  const seats = useRef<readonly (string | null)[]>([]);
  const music = state.music[output];
  const microphones = outputs.use((all) => openMicrophones(all, output));
  // The selector ignores its argument: `isMusicHeard` looks things up itself, and the subscription
  // has it asked again when the outputs change.
  const isMusicOn = outputs.use(() => isMusicHeard(output));
  const keys = [...onAir.map(([key]) => key), ...(music ? [MUSIC] : []), ...(microphones ? [MICROPHONES] : [])];
  // A second column, once needed, stays until the output is clear: nothing moves to and fro. A third leaves no room for
  // names, and goes as soon as it can.
  const needed = keys.length + soon.size;
  // Four things need two columns, 6 lines. Back at two things, max(3, min(6, 6)) keeps the 6.
  // Seven need 9 lines, but at five again it is max(6, min(9, 6)), so the third column goes. With
  // nothing needed it is 3.
  const lines = needed ? Math.max(LINES * Math.ceil(needed / LINES), Math.min(seats.current.length, 2 * LINES)) : LINES;
  // Only what is on now takes a seat for good. What is coming is put in for the drawing below and
  // isn't stored.
  seats.current = seat(seats.current, keys, lines);

  const awaited = onAir.filter(([, item]) => !isSeenOn(state.pictures[output], item));
  // The earliest awaited item decides. One sent at 10,000 is late from 11,500 on, one that is
  // loading has no such grace. With none awaited the minimum is Infinity, a moment that doesn't
  // come.
  const isLate = usePassed(
    Math.min(...awaited.map(([, { since, isLoading }]) => since + (isLoading ? 0 : LOADING_MS))),
  );
  const tally = tallyOf(state, output, isLate, isMusicOn || microphones !== '');
  // The big clock counts to the next thing that leaves this output.
  const leaving = onAir.map(([key]) => endOf(seenIn(state, key)!)).filter((end) => end !== null);
  // Numbers count from 1 in the order of the rundown. What is on air without a row here has none
  // and gets a dash.
  const numbers = new Map(rowsInOrder(state.rows).map((row, at) => [keyOf(row), at + 1]));
  return (
    <section className={`out out${output} ${tally.kind}`} aria-label={`Output ${output}`}>
      <div className="tally">
        <span className="n">{output}</span>
        {tally.says}
        <span className="left">
          {tally.kind === 'air' && leaving.length > 0 && <TimeTo at={Math.min(...leaving)} />}
          {isMusicOn && leaving.length === 0 && <MusicLeft output={output} />}
        </span>
      </div>
      <OutputPicture output={output} />
      <ul className="slots">
        {withComing(seats.current, [...soon.keys()]).map((key, place) => {
          // Music and microphones are sorted out first, as their keys stand for no item on air.
          // The name is there, since the key is seated only when there is music.
          if (key === MUSIC) return <MusicLine key={place} name={music!} output={output} isHeard={isMusicOn} />;
          if (key === MICROPHONES) return <MicrophoneLine key={place} names={microphones} />;
          // A key on air shows its time left; one that is still to come has no item and shows the
          // time to its start.
          const item = key ? seenIn(state, key) : undefined;
          const startsAt = key ? soon.get(key) : undefined;
          return (
            <li key={place} className={item ? '' : 'soon'} aria-hidden={!key}>
              {key && (
                <button type="button" onClick={() => select(key)}>
                  <em>{numbers.get(key) ?? '–'}</em>
                  <b dir="auto">{titleIn(state, key)}</b>
                  <span>
                    {item && <TimeLeft onAir={item} />}
                    {!item && startsAt && (
                      <>
                        in <TimeTo at={startsAt} />
                      </>
                    )}
                  </span>
                </button>
              )}
            </li>
          );
        })}
      </ul>
      <OutputHealth output={output} />
    </section>
  );
}

const MusicLine = ({ name, output, isHeard }: { name: string; output: Id; isHeard: boolean }) => (
  <li>
    <button type="button" title={PLAYER_KEY} onClick={openPlayer}>
      <em>{MUSIC}</em>
      <b dir="auto">{name}</b>
      <span>{isHeard ? <MusicLeft output={output} /> : 'muted'}</span>
    </button>
  </li>
);

const MicrophoneLine = ({ names }: { names: string }) => (
  <li>
    <button type="button" title="Open the mixer" onClick={openMixer}>
      <em>
        <Mic size={18} aria-label="Microphone" />
      </em>
      <b dir="auto">{names}</b>
    </button>
  </li>
);

/** As far as its player tells. */
function MusicLeft({ output }: { output: Id }) {
  const state = players.use(({ states }) => playerOn(states, output));
  const now = useSteadyNow();
  // Without a player, or without a known end, nothing is shown in place of a wrong time.
  const left = state ? timesOf(state, now).left : null;
  return left === null ? null : clock(left);
}

/** As far as the output tells: of several graphics one is enough, and of several clips. */
function isSeenOn(picture: PictureReport | undefined, item: OnAir): boolean {
  const { ndiVideo } = item.command;
  // A web page counts as seen once it has loaded, or as soon as the output reports any graphics or
  // anything besides.
  if (isWebPage(item)) return !item.isLoading || Boolean(picture?.hasGraphics || picture?.besides.length);
  if (!ndiVideo) return picture?.hasGraphics ?? false;
  // A file without a picture can't be waited for, so it counts as seen at once. Without a report
  // from the output, a clip with a picture doesn't.
  return !isSeen(ndiVideo) || (picture?.besides.includes('Clip') ?? false);
}

/** What running timelines will bring to this output, by time. */
function upcoming({ rows, runs, air }: Scene, output: Id): Map<string, number> {
  // What is on air already is left out, as it has its own line. Of starts at 12, 5 and 9 the map
  // holds 5 and 9, in that order, because a Map keeps the order of insertion. The run is there for
  // each row, as `isComing` has asked for it.
  const next = rows
    .filter((row) => isComing(row, runs) && !air.has(keyOf(row)) && outputsOf(row.renderTarget).includes(output))
    .map((row): [string, number] => [keyOf(row), startTime(row, runs[row.bucketId!]!)])
    .toSorted(([, a], [, b]) => a - b);
  return new Map(next.slice(0, 2));
}

const isComing = (row: Row, runs: Scene['runs']) => {
  // A row outside any group, or in a group that isn't running, has no run and so isn't coming.
  const run = row.bucketId ? runs[row.bucketId] : undefined;
  // Notes have nothing to play, and a row that this run has played doesn't come again in it.
  return Boolean(run && typeOf(row) !== 'note' && !run.played.includes(keyOf(row)));
};
