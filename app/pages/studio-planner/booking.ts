import { holdWindow } from '../shared/holdWindow.ts';
import { readKept } from '../shared/kept.ts';
import { tellLoss } from '../shared/losses.ts';
import { createStore } from '../shared/store.ts';
import { planFrom, type Thing } from './plan.ts';
import { openPlanLine, plannerAddress, type Said } from './planTalk.ts';
import { planner } from './state.ts';

/** A form that is there answers at once. */
const FORM_PATIENCE_MS = 1500;

interface Booking {
  /** What the form calls it; null until it has answered. */
  title: string | null;
  /** The plan as the form has it. */
  given: string;
  /** Closes this page, once somebody wanted to although the form doesn't have the plan. */
  leave: (() => void) | null;
}

export const booking = createStore<Booking>({ title: null, given: '', leave: null });

/** Outlives this page when it has to be loaded again, and nothing else. */
const DRAFT = 'torva-studio-plan';
let sent = '';
/** The booking got another plan while this one was being changed. */
let isRivalled = false;

const textOf = () => JSON.stringify({ things: planner.get().things });
export const LOSS = 'The booking doesn’t have this plan yet.';
const isGiven = () => booking.get().title === null || textOf() === booking.get().given;
/** What would be lost with this page. */
const lossOf = () => (isGiven() ? '' : LOSS);
const note = (text: string) => planner.set({ note: text });

let line = openPlanLine(new URLSearchParams(location.search).get('form') ?? '', hear);

function hear(said: Said): void {
  const isOpen = booking.get().title !== null;
  if (said.say === 'plan' && !isOpen) open(said.plan, said.booking);
  if (said.say === 'taken' && isOpen) follow(planFrom(said.plan).things);
  if (said.say === 'booked') goOnWith(said.form);
}

/** The form's plan is the one from here, or that of a colleague or another planner. */
function follow(things: readonly Thing[]): void {
  const given = JSON.stringify({ things });
  if (given === sent) leave();
  if (given === booking.get().given) return;
  const isUntouched = isGiven();
  booking.set({ given, leave: null });
  if (isUntouched) planner.set({ things, selected: null, before: [], after: [] });
  isRivalled = !isGiven();
}

function goOnWith(form: string): void {
  history.replaceState(null, '', plannerAddress(form));
  line.close();
  line = openPlanLine(form, hear);
}

function open(plan: unknown, title: string): void {
  const { things } = planFrom(plan);
  const draft = readKept(DRAFT, sessionStorage);
  booking.set({ title, given: JSON.stringify({ things }) });
  planner.set({ things: draft ? planFrom(draft).things : things, note: '' });
}

function leave(): void {
  booking.set({ given: sent });
  sent = '';
  keepDraft();
  window.close();
  note('The booking has the plan; "Store" there keeps it. You can close this window.');
}

function keepDraft(): void {
  if (isGiven()) sessionStorage.removeItem(DRAFT);
  else sessionStorage.setItem(DRAFT, textOf());
}

/** Takes the plan up from the form that opened this page, and says so when there is none. */
export function takeUp(): void {
  line.tell({ say: 'ask' });
  setTimeout(() => {
    if (booking.get().title === null) note('▲ No booking is open for this plan. Open the planner from the schedule.');
  }, FORM_PATIENCE_MS);
  planner.subscribe(() => {
    keepDraft();
    if (booking.get().leave) booking.set({ leave: null });
  });
  holdWindow(lossOf, (_loss, close) => booking.set({ leave: close }));
  tellLoss(lossOf, [planner, booking]);
}

export function giveToForm(): void {
  if (isRivalled) {
    isRivalled = false;
    note('▲ The booking has got another plan meanwhile. Press "Done" again to replace it.');
    return;
  }
  sent = textOf();
  line.tell({ say: 'done', plan: { things: planner.get().things } });
  setTimeout(() => {
    if (!isGiven()) note('▲ The booking is closed. Open it in the schedule again, then press "Done" here.');
  }, FORM_PATIENCE_MS);
}
