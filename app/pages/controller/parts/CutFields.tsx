/*
 * Lets an operator choose a switcher, what it takes and, for a composition, the source of each
 * slot and the output it is built on. The row's stored cut is set against the capabilities that
 * followSwitcher delivers, and every choice goes back as a patch through set. Stored values that
 * the switcher doesn't offer stay in the lists with a warning, so opening a row never changes it
 * by itself. Changing the switcher takes two steps: first its id is stored, then, once its
 * capabilities arrive, the cut is carried over.
 */
import { type ReactNode, useEffect, useId, useRef, useState } from 'react';
import type { Destination, SwitcherCapabilities } from '../../../shared/switchers.ts';
import { connections } from '../../shared/media/connections.ts';
import { TimeField } from '../../shared/parts/TimeField.tsx';
import {
  type Choice,
  type Composition,
  type Cut,
  compositionsOf,
  cutIn,
  fillSlots,
  isSame,
  meantBy,
  outputsFor,
  sameOn,
  sourcesFor,
} from '../model/cut.ts';
import { type Row, startOf } from '../model/rundown.ts';
import { desk } from '../state/desk.ts';
import { followSwitcher, type Offered, UNKNOWN } from '../state/devices/switcher.ts';
import { Segments } from './FieldLine.tsx';

interface Props {
  row: Row;
  set: (patch: Record<string, unknown>) => void;
}

/**
 * Follows one switcher at a time. What followSwitcher returns is handed to React as the cleanup,
 * so the old one is let go when the id or the address changes and when the fields go away.
 */
function useOffered(switcher: number | undefined): Offered {
  const [offered, setOffered] = useState(UNKNOWN);
  // Nothing but the effect's dependencies uses the address: a switcher that keeps its id but gets
  // another address is followed anew.
  const address = connections.use(({ list }) => list.find(({ id }) => id === switcher)?.url);
  useEffect(() => {
    // Without this the inputs of the previous switcher would stay on offer until the new one
    // answers.
    setOffered(UNKNOWN);
    return switcher === undefined ? undefined : followSwitcher(switcher, setOffered);
  }, [switcher, address]);
  return offered;
}

/** What a row cuts, and where. As long as the switcher tells nothing, there is only what the row has. */
export function CutFields({ row, set }: Props) {
  const switchers = desk.use((state) => state.switchers) ?? [];
  const cut = cutIn(row);
  const switcher = meantBy(cut, switchers);
  const { capabilities, away } = useOffered(switcher?.id);
  /** A switcher that hasn't told yet what it has. */
  const chosen = useRef<number>(null);
  // Runs after every render, and the ref keeps it quiet. After a change from switcher 3 to 7,
  // capabilities that still carry id 3 are passed over; the first ones with id 7 carry the cut
  // over. The ref is emptied before set, so the render that follows doesn't do it again.
  useEffect(() => {
    if (!capabilities || capabilities.connectionId !== chosen.current) return;
    chosen.current = null;
    set(sameOn(capabilities, cut));
  });
  const compositions = capabilities ? compositionsOf(capabilities) : [];
  const composition = compositions.find(({ choice }) => isSame(choice, cut.choice));
  // Inputs and compositions share one list, inputs first. While there are no capabilities it is
  // empty, and the select holds just the row's own choice.
  const takes = [
    ...(capabilities?.inputs ?? []).map(({ id, label }) => ({ kind: 'input' as const, id, name: label })),
    ...compositions.map(({ choice, name }) => ({ ...choice, name })),
  ];
  // False also while the switcher is silent; that is why the warnings ask for capabilities as
  // well.
  const isOffered = takes.some((take) => isSame(take, cut.choice));
  // A new choice drops the output, and an input drops the sources too. For a composition fillSlots
  // gets the present sources to start from. The capabilities must be there by then, since
  // compositions are found only in them.
  const take = (choice: Cut['choice']) => {
    const next = compositions.find((each) => isSame(each.choice, choice));
    set({ choice, output: '', sources: next ? fillSlots(capabilities!, next, cut.sources) : {} });
  };
  return (
    <>
      <Choose
        label="Switcher"
        value={String(switcher?.id ?? '')}
        offered={[
          ...(switcher ? [] : [{ id: '', label: cut.switcher.name || 'None' }]),
          ...switchers.map(({ id, name }) => ({ id: String(id), label: name })),
        ]}
        choose={(id) => {
          const { name } = switchers.find((each) => String(each.id) === id)!;
          // Noted before set, so that the effect knows which capabilities to wait for. A switcher
          // that was merely stored in the row leaves this empty, and its cut is left alone.
          chosen.current = Number(id);
          // Its inputs have other ids: until they are known, nothing can be cut.
          set({ switcher: { id: Number(id), name }, choice: { ...cut.choice, id: '' } });
        }}
      >
        {!switcher && 'Not here'}
        {away && 'No answer'}
      </Choose>
      <Choose
        label="Takes"
        value={nameOf(cut.choice)}
        offered={[...(isOffered ? [] : [cut.choice]), ...takes].map((each) => ({ id: nameOf(each), label: each.name }))}
        choose={(name) => take(takes.find((each) => nameOf(each) === name)!)}
      >
        {capabilities && !isOffered && 'Not offered'}
      </Choose>
      {cut.choice.kind !== 'input' && (
        <Slots cut={cut} capabilities={capabilities} composition={composition} set={set} />
      )}
    </>
  );
}

/**
 * The kind belongs to the key, because an input and a composition may have the same id: “input 3”
 * is then another option than one of a different kind with id 3.
 */
const nameOf = ({ kind, id }: Choice) => `${kind} ${id}`;

interface SlotsProps extends Pick<Props, 'set'> {
  cut: Cut;
  capabilities: SwitcherCapabilities | null;
  /**
   * Undefined while the switcher is silent, and when it doesn't offer what the row takes.
   */
  composition: Composition | undefined;
}

function Slots({ cut, capabilities, composition, set }: SlotsProps) {
  // Without a composition the slots are read from the sources in the row, so they can still be
  // seen, with a label from LABELS or else their bare key.
  const slots = composition?.slots ?? Object.keys(cut.sources).map((key) => ({ key, label: LABELS[key] ?? key }));
  const outputs = capabilities && composition ? outputsFor(capabilities, composition) : [];
  return (
    <>
      {slots.map(({ key, label }) => {
        // A slot that was never filled counts as an empty id, and shows as an empty option.
        const known = cut.sources[key] ?? { id: '', label: '' };
        const offered = capabilities ? sourcesFor(capabilities, key) : [];
        const isOffered = offered.some(({ id }) => id === known.id);
        // The stored source comes first when it isn't offered. Left out, the select would have no
        // option for its value.
        const all = isOffered ? offered : [known, ...offered];
        const choose = (id: string) => {
          const source = all.find((each) => each.id === id)!;
          // The other slots are copied along, as the patch replaces sources as a whole. The label
          // is stored beside the id, so it can be shown when the switcher gives no list.
          set({ sources: { ...cut.sources, [key]: { id, label: source.label } } });
        };
        return (
          <Choose key={key} label={label} offered={all} choose={choose} value={known.id}>
            {capabilities && !isOffered && 'Not offered'}
          </Choose>
        );
      })}
      {(outputs.length > 0 || cut.output) && (
        <Choose
          label="Built on"
          value={cut.output}
          offered={outputs.length ? outputs : [{ id: cut.output, label: cut.output.toUpperCase() }]}
          choose={(output) => set({ output })}
        />
      )}
    </>
  );
}

/** While the switcher doesn't answer. */
const LABELS: Record<string, string> = { input1: 'First', input2: 'Second', background: 'Behind' };

interface ChooseProps {
  label: string;
  value: string;
  offered: readonly { id: string; label: string }[];
  choose: (id: string) => void;
  /** What is wrong with it; half a line has room for two words. */
  children?: ReactNode;
}

function Choose({ label, value, offered, choose, children }: ChooseProps) {
  const id = useId();
  // Two conditions come in as an array, one comes in bare; flattening treats them alike, and only
  // something truthy brings up the warning.
  const isWrong = [children].flat().some(Boolean);
  return (
    <div className="f">
      <label htmlFor={id}>{label}</label>
      <select id={id} className="input" value={value} onChange={({ target }) => choose(target.value)}>
        {offered.map((each) => (
          <option key={each.id} value={each.id}>
            {each.label}
          </option>
        ))}
      </select>
      {isWrong && (
        <span className="was">
          <span className="warn">▲ {children}</span>
        </span>
      )}
    </div>
  );
}

const DESTINATIONS: { value: Destination; label: string }[] = [
  { value: 'program', label: 'Program' },
  { value: 'preview', label: 'Preview' },
];

/** Where graphics have their outputs and their length. */
export const CutPlaying = ({ row, set }: Props) => (
  <div className="f inline playing">
    <span className="label">Output</span>
    <div className="trio">
      <Segments value={cutIn(row).destination} choices={DESTINATIONS} set={(destination) => set({ destination })} />
      {row.bucketId && <TimeField label="Start" seconds={startOf(row)} set={(startOffset) => set({ startOffset })} />}
    </div>
  </div>
);
