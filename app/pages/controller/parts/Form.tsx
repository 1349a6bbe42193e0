/*
 * Shows and edits whatever is selected: a row, a group, or just the title of something on air that
 * has no row here. `Form` learns from `useTypedInto` what the fields are about, and `Content`
 * looks that up and decides where a change goes: to a draft, to a row of this rundown, or to a row
 * of the one before. `RowForm` hands the same `set` to all its fields. `Content` and `GroupForm`
 * keep the last thing shown in a ref, so that fields don't vanish under somebody who is typing.
 */
import { type RefObject, useEffect, useLayoutEffect, useReducer, useRef } from 'react';
import { type OnAir, OUTPUTS, outputsOf, targetOf } from '../../../shared/air.ts';
import { AskingButton } from '../../shared/parts/AskingButton.tsx';
import { TimeField } from '../../shared/parts/TimeField.tsx';
import { lasting } from '../model/clip.ts';
import { type Change, changesOf } from '../model/command.ts';
import { cutIn } from '../model/cut.ts';
import { nameOf } from '../model/names.ts';
import { type Group, groupOf, keyOf, lengthOf, type Row, startOf, typeOf } from '../model/rundown.ts';
import { linesIn, rowIn, titleIn } from '../model/scene.ts';
import { fieldsOf, type Template } from '../model/templates.ts';
import { valueIn } from '../model/values.ts';
import { desk } from '../state/desk.ts';
import { isDraft, isRefused, writeDraft } from '../state/rundown/drafts.ts';
import { edit, typeOn } from '../state/rundown/edits.ts';
import { firstId, idNow, keyNow } from '../state/rundown/newIds.ts';
import { nameGroup, setGroupLength, ungroup } from '../state/rundown/rundown.ts';
import type { Patch } from '../state/rundown/server.ts';
import { useSuggestions } from '../state/rundown/suggestions.ts';
import { useTypedInto } from '../state/rundown/useTypedInto.ts';
import { ClipFields } from './ClipFields.tsx';
import { CutFields, CutPlaying } from './CutFields.tsx';
import { FieldLine } from './FieldLine.tsx';
import { PageFields } from './PageFields.tsx';
import { PlaceField } from './PlaceField.tsx';
import { TextField } from './TextField.tsx';

/** The fields of whatever is selected. What is typed here reaches the air only by "Send change". */
export function Form({ inert }: { inert: boolean }) {
  // A fresh row comes before the selection as long as there is one.
  const selected = desk.use((state) => state.fresh ?? state.selected);
  const turn = desk.use((state) => state.turn);
  const { about: typed, isTyped, watch } = useTypedInto({ selected, turn });
  // Key and turn are taken from the same object, not from the desk, so that they belong together
  // even when another rundown has been opened.
  const about = typed.selected;
  return (
    <section className="form" aria-label={about?.startsWith('group:') ? 'Group' : 'Fields'} inert={inert} {...watch}>
      <Content about={about} isTyped={isTyped} typedIn={typed.turn} />
    </section>
  );
}

interface ContentProps {
  about: string | null;
  isTyped: boolean;
  /** The turn that it is about: another rundown may have been opened meanwhile. */
  typedIn: number | null;
}

function Content({ about, isTyped, typedIn }: ContentProps) {
  const state = desk.use((all) => all);
  const { air, drafts, templates } = state;
  // What is added before the first rundown has come belongs to that.
  const isLeft = typedIn !== null && typedIn !== state.turn;
  // Writing to a ref draws nothing, so `set` below calls this after it has changed `last`.
  const [, redraw] = useReducer((times: number) => times + 1, 0);
  // Ids can change while a row is shown, so keys go through `keyNow` before they are compared,
  // here and for the remembered row.
  const key = about && keyNow(about);
  const draft = drafts.find((each) => keyOf(each) === key);
  // Once the rundown has changed, its rows are not searched: the same key could stand for another
  // row there. A draft is still found.
  const present = draft ?? (isLeft ? undefined : rowIn(state, key));
  // Another controller may delete the row under a word: the field stays, so that the rest of the word is no command.
  const last = useRef(present);
  // The remembered row gives way to a row that is present, or when another key is asked for. It
  // stays only if the key is the same and its row has gone.
  if (present || !last.current || keyNow(keyOf(last.current)) !== key) last.current = present;
  const row = last.current;
  if (row) {
    const template = templates.get(row.template);
    const set = (patch: Patch) => {
      // A draft takes the patch itself, whichever rundown is open, and nothing further down may
      // run for it.
      if (draft) return writeDraft(draft.id, patch);
      // Without a draft, `present` is undefined whenever `isLeft` holds, so a patch goes to `edit`
      // or to `typeOn`, not to both. A row deleted from the open rundown takes no patch at all.
      if (present) edit(row.id, patch);
      if (!isLeft) return;
      // The rundown went away under a word, which belongs there to its end.
      typeOn(typedIn, idNow(row.id), patch);
      // The desk holds the rows of another rundown now and won't bring this patch back, so the
      // shown row is patched by hand. Otherwise the field would jump back to its old text.
      last.current = { ...row, ...patch };
      redraw();
    };
    const onAir = air.get(keyOf(row));
    // The first reason that applies is shown: a refused row says so even if its rundown has been
    // left as well.
    const gone = isRefused(row) ? 'It was not added' : isLeft ? 'In the rundown before this' : whyGone(present);
    // Keyed by the first id, which stays when the row gets another. A changed key would mount the
    // form anew and take the focus out of the field.
    return <RowForm key={firstId(row.id)} row={row} template={template} onAir={onAir} gone={gone} set={set} />;
  }
  // "group:" has six characters, so "group:7" looks for the group "7".
  if (about?.startsWith('group:'))
    return <GroupForm key={about} group={groupOf(state.rows, about.slice(6))} isTyped={isTyped} />;
  // Neither row nor group: something is shown only if the key is on air, so that the operator can
  // see what "Out" would take off.
  if (!about || !air.has(about)) return null;
  return (
    <>
      <h2>
        {titleIn(state, about)}
        <strong>ON AIR</strong>
      </h2>
      <p>It is not in this rundown. “Out” takes it off the screen.</p>
    </>
  );
}

const whyGone = (present: Row | undefined) => (present ? '' : 'No longer in this rundown');

interface RowFormProps {
  row: Row;
  template: Template | undefined;
  onAir: OnAir | undefined;
  /** Why the row doesn't stand on the desk, if so. */
  gone: string;
  set: (patch: Patch) => void;
}

/** So many stand one below the other on every screen. */
const FEW = 4;

function RowForm({ row, template, onAir, gone, set }: RowFormProps) {
  // Read without a subscription, here and for `look` below. `Content` follows the whole desk and
  // draws this again with each change.
  const number = linesIn(desk.get().rows).find((line) => line.key === keyOf(row));
  const list = useRef<HTMLDivElement>(null);
  const fields = fieldsOf(template, row);
  const suggestions = useSuggestions(row.template);
  // Called before the row's type is looked at, as hooks must run in the same order on each
  // drawing.
  useDraftFocus(isDraft(row), list);
  const changes = changesOf(row, template, onAir, desk.get().look);
  const changeOf = (name: string) => changes.find((change) => change.name === name);
  const type = typeOf(row);
  return (
    <>
      <h2>
        {number?.kind === 'row' && <em>{number.number}</em>}
        {isDraft(row) && <em>–</em>}
        <input
          className="title"
          aria-label="Name of the row"
          dir="auto"
          value={String(row.rowName ?? '')}
          placeholder={nameOf({ ...row, rowName: '' }, template)}
          onChange={(event) => set({ rowName: event.target.value })}
        />
        <small>{gone || (row.rowName ? nameOf({ ...row, rowName: '' }, template) : '')}</small>
        {type === 'graphic' && !gone && !isDraft(row) && <FillKey />}
        {onAir && <strong>ON AIR</strong>}
      </h2>
      <div className={`fields ${fields.length > FEW || isLayout(row) ? 'many' : ''}`} ref={list}>
        {type === 'clip' && <ClipFields row={row} onAir={onAir} changeOf={changeOf} set={set} />}
        {type === 'cut' && <CutFields row={row} set={set} />}
        {type === 'page' && <PageFields row={row} onAir={onAir} changeOf={changeOf} set={set} />}
        {fields.map((field) => (
          <FieldLine
            key={field.name}
            field={field}
            value={valueIn(row, field) ?? field.initial}
            change={changeOf(field.name)}
            set={(value) => set({ [field.name]: value })}
            suggestions={suggestions}
          />
        ))}
        {type === 'graphic' && <PlaceField row={row} template={template} change={changeOf('placement')} set={set} />}
      </div>
      {type === 'cut' && <CutPlaying row={row} set={set} />}
      {type !== 'note' && type !== 'cut' && <Playing row={row} changeOf={changeOf} set={set} />}
    </>
  );
}

/** It has a source for each of its boxes. */
const isLayout = (row: Row) => typeOf(row) === 'cut' && cutIn(row).choice.kind !== 'input';

/**
 * The same key opens and closes the data sheet, and it takes the place of any other sheet that is
 * open.
 */
const FillKey = () => {
  const open = desk.use((state) => state.sheet === 'fill');
  return (
    <button
      type="button"
      className="link"
      aria-expanded={open}
      onClick={() => desk.set({ sheet: open ? null : 'fill' })}
    >
      Data
    </button>
  );
};

/** A graphic that was just added is typed into from the next key on. */
function useDraftFocus(isNew: boolean, fields: RefObject<HTMLDivElement | null>) {
  // A layout effect runs before the browser paints, so the focus is there by the time the row can
  // be seen. With a passive effect the first key might still go elsewhere.
  useLayoutEffect(() => {
    const first = isNew && fields.current?.querySelector<HTMLInputElement>('input, textarea');
    if (!first) return;
    first.focus(); // which brings it into sight, too
    first.select();
  }, [isNew, fields]);
  // On a small screen the row, which the rundown shows now, would take its place.
  useEffect(() => {
    // This has work to do when a draft turns into a row while one of its fields has the focus.
    // With "nearest", a field already in sight doesn't move.
    const field = !isNew && fields.current?.querySelector(':focus');
    if (field) field.scrollIntoView({ block: 'nearest' });
  }, [isNew, fields]);
}

interface PlayingProps {
  row: Row;
  changeOf: (name: string) => Change | undefined;
  set: (patch: Record<string, unknown>) => unknown;
}

/** Where and how long: always on the same line, whatever the template. */
function Playing({ row, changeOf, set }: PlayingProps) {
  const chosen = outputsOf(row.renderTarget);
  // Flips one output and keeps the order of `OUTPUTS`. From [1], pressing 2 gives [1, 2]. Pressing
  // 1 gives an empty list, which is ignored, so a row can't lose its last output here.
  const toggle = (output: 1 | 2) => {
    const next = OUTPUTS.filter((each) => (each === output ? !chosen.includes(each) : chosen.includes(each)));
    if (next.length) set({ renderTarget: targetOf(next) });
  };
  const output = changeOf('renderTarget');
  const length = changeOf('duration');
  return (
    <div className="f inline playing">
      <span className="label">Output</span>
      <div className="trio">
        <span className={`seg ${output ? 'diff' : ''}`}>
          {OUTPUTS.map((each) => (
            <button type="button" key={each} aria-pressed={chosen.includes(each)} onClick={() => toggle(each)}>
              {each}
            </button>
          ))}
        </span>
        {row.bucketId && <TimeField label="Start" seconds={startOf(row)} set={(startOffset) => set({ startOffset })} />}
        <TimeField
          label="Length"
          empty="until out"
          seconds={lengthOf(row)}
          diff={Boolean(length)}
          set={(seconds) => set(lasting(row, seconds))}
        />
      </div>
      {(output || length) && (
        <span className="was">
          <span>
            On air: {output ? `on ${output.was}` : ''}
            {output && length ? ', ' : ''}
            {length?.was}
          </span>
        </span>
      )}
    </div>
  );
}

/**
 * `now` is the group as it stands on the desk; what is drawn is `group`, which may be older while
 * somebody types.
 */
function GroupForm({ group: now, isTyped }: { group: Group; isTyped: boolean }) {
  const last = useRef(now);
  // If the last row goes while somebody is typing, the group as it was stays on show. Once nobody
  // types, the empty group takes its place and the form closes.
  if (now.rows.length || !isTyped) last.current = now;
  const group = last.current;
  if (!group.rows.length) return null;
  return (
    <>
      <h2>
        <TextField
          className="title"
          label="Name of the group"
          placeholder="Group"
          value={group.name}
          save={(name) => nameGroup(group.id, name)}
        />
      </h2>
      <p>“In” starts the timeline: each row plays at its own start. Set starts and lengths in the rows.</p>
      <div className="f inline playing">
        <span className="label">Timeline</span>
        <div className="trio">
          <TimeField label="Length" seconds={group.length} set={(seconds) => setGroupLength(group.id, seconds)} />
          <AskingButton
            className="button"
            run={() => ungroup(group.id)}
            asks={() => group.id in desk.get().runs}
            question="End the timeline"
          >
            Release all rows
          </AskingButton>
        </div>
      </div>
    </>
  );
}
