/*
 * Holds the texts that the graphics are tried with, one entry for each page. The constants come
 * first because the table reads them as the module loads, and several entries share them. An entry
 * starts from its usual data; the changed and the long texts are mostly partial and name just the
 * fields that differ. The placement test walks through all the entries, uses `page` to find the
 * template, and lays `long` over `data` for the two graphics it wants at their fullest.
 */
import { colourSchemes } from '../../app/shared/graphicColours.ts';
import type { GraphicData } from '../../app/shared/graphicPage.ts';

/**
 * `page` has to be the template's filename to the letter, spaces and capitals included, since the
 * placement test finds the template by it. A field that `long` leaves out keeps its usual value
 * when it is laid over `data`: the clock gets a long `f0` and stays at 'Europe/Oslo'.
 */
interface Sample {
  /** Page below the templates' root. */
  page: string;
  /**
   * Values may be numbers as well as texts: the value scale has 41 between 0 and 100. An empty
   * text is a value too, and stays in when other fields are laid over it.
   */
  data: GraphicData;
  /** What an operator changes while the graphic is on air. */
  change: GraphicData;
  /** Far more than there is room for. */
  long: GraphicData;
}

/**
 * Its surname is more than fifty letters with nothing but a hyphen to break at, so it tries a line
 * that cannot simply wrap between words. The accents reach above the small letters.
 */
const NAME = 'Maximiliane Wolfeschlegelsteinhausenbergerdorff-Papadimitrakopoulou y Fernández de Córdoba';
/**
 * Has no full stop, so that entries can join it into longer texts with their own: the news box
 * gets three in a row. It has no line break either, and counts as one line wherever a field is a
 * list.
 */
const SENTENCE =
  'The county council has decided after fourteen hours of debate that all crossings to the outer islands stay closed until the harbour wall, the ferry terminal and both of its bridges have been inspected';
/**
 * A list goes into one field as a single text with a line for each item. The three tickers share
 * it. Where a change replaces it, four lines become two, so the number of items changes along with
 * the words.
 */
const LATEST = [
  'Schools on the outer islands open again on Thursday',
  'Wind easing to 9 m/s by evening',
  'Halvik lead Port Ansel 2–1 after 67 minutes',
  'Night buses run every half hour until Sunday',
].join('\n');

/** A background has nothing to say; on air it may get other colours. */
const background = (page: string): Sample => ({
  page,
  data: {},
  change: { colors: colourSchemes.Daylight },
  long: {},
});
/**
 * Both scoreboards use it. The small one spreads it into a new object and puts 'HAL' and 'ANS'
 * over the names, which leaves this one as it is. The goals are texts, not numbers, because a
 * result may also read '3 (11)'. `f6` is empty, so a field without text stands among full ones.
 */
const MATCH = {
  f0: 'Halvik',
  f1: '2',
  f2: 'Port Ansel',
  f3: '1',
  f4: '67:14',
  f5: 'Runs',
  f6: '',
  f7: '2nd half',
  f8: 'Ada Nkemelu, 68’',
  f9: 'Goal',
};
/**
 * Leaves out `f5` and `f6`: laid over the usual match they stay 'Runs' and empty. The clock has
 * three figures for the minutes, '119:58', and so is one character wider than '67:14'.
 */
const LONG_MATCH = {
  f0: NAME,
  f1: '3 (11)',
  f2: NAME,
  f3: '3 (10)',
  f4: '119:58',
  f7: SENTENCE,
  f8: NAME,
  f9: SENTENCE,
};

/**
 * Eleven lines, as the lineup's '4–3–3' asks for with a goalkeeper: 1 + 4 + 3 + 3. The numbers are
 * not in order, so sorting would show. Each line needs its space after the number, because the
 * long sample replaces all from the first space to the end of the line: '10 Ada Nkemelu (C)' keeps
 * its '10' and gets the long name. 'Chen Wei' must stay in the list, or the change would replace
 * nothing and equal the usual data.
 */
const PLAYERS = [
  '1 Ingrid Vasstrøm',
  '2 Bo Li',
  '5 Maren Okafor',
  '4 Chen Wei',
  '3 Tove Lund',
  '6 Amina Diallo',
  '8 Sofia Papadopoulou',
  '10 Ada Nkemelu (C)',
  '7 Yuki Tanaka',
  '9 Eva Novak',
  '11 Olena Shevchenko',
].join('\n');
/**
 * Written like the players, with numbers that none of them has. The long sample adds the long name
 * as a sixth line without a number, so a line that starts with a word is tried too.
 */
const BENCH = ['12 Rosa Blanco', '13 Lin Haugen', '14 Priya Nair', '16 Nour Haddad', '17 Zofia Kowalska'].join('\n');

/**
 * A time, a space and a title. The last one is after midnight, so the order is that of the evening
 * and not of the figures: sorted as text, '01:10' would come first. On the stage it is 19:47:38,
 * when the second programme has begun and the third has not. The long sample keeps the times and
 * replaces the titles; the change needs 'The Late News' to be here.
 */
const PROGRAMMES = [
  '18:45 Weather',
  '19:00 The Long Way Home',
  '20:15 Night Ferry',
  '21:00 Halvik – Port Ansel',
  '23:10 The Late News',
  '01:10 Test card',
].join('\n');

/**
 * Some lines have a colon between a task and a name, others are a name alone, and two empty lines
 * part the whole into three blocks. The empty strings matter: joined, they become two line breaks
 * in a row. The change looks for 'Chen Wei', and the long sample puts one more line with a colon
 * on top, the sentence before it and the long name after it.
 */
const CREDITS = [
  'Presented by: Ingrid Vasstrøm-Okafor',
  'Bo Li',
  '',
  'Camera: Ada Nkemelu',
  'Chen Wei',
  'Sound: Tove Lund',
  'Graphics: Yuki Tanaka',
  '',
  'With thanks to: Halvik Port Authority',
  'The crew of the night ferry',
].join('\n');

/**
 * Tests may ask for an entry by its key, as for `Spotlight` and `NewsBox`, so a new key has to be
 * changed there too. The longest codes are 223 characters: 23 for the start of the address and 40
 * times the five of 'port/'. The value scale's long sample leaves out `f3`, which stays 0, so
 * 1,250,000 of 2,000,000 stands at 62.5 per cent. A background's long sample is empty, so it looks
 * the same as its usual one.
 */
export const samples: Record<string, Sample> = {
  Start: {
    page: 'Start/Start.html',
    data: { f0: 'Starting soon', f1: 'The Harbour Hour', f2: '04:37' },
    change: { f0: 'Back in a moment' },
    long: { f0: SENTENCE, f1: SENTENCE, f2: '100:00' },
  },
  End: {
    page: 'End/End.html',
    data: { f0: 'Thank you for watching', f1: 'The Harbour Hour', f2: 'Next: Night Ferry, at 22:15' },
    change: { f2: 'Next: The Late News, at 22:30' },
    long: { f0: SENTENCE, f1: SENTENCE, f2: SENTENCE },
  },
  Bug: {
    page: 'Bug/bug.html',
    data: { f0: 'Merrow', f1: 'Live' },
    change: { f1: 'Replay' },
    long: { f0: NAME, f1: SENTENCE },
  },
  Bumper: {
    page: 'Bumper/wrapper.html',
    data: { f0: 'Across the water', f1: 'The Harbour Hour' },
    change: { f0: 'After the storm' },
    long: { f0: SENTENCE, f1: SENTENCE },
  },
  Clock: {
    page: 'Clock/clock.html',
    data: { f0: 'Halvik', f1: 'Europe/Oslo' },
    change: { f0: 'Port Ansel', f1: 'America/Halifax' },
    long: { f0: NAME },
  },
  Headline: {
    page: 'Headline/Headline.html',
    data: { f0: 'First ferries leave for the outer islands at noon', f1: 'Weather' },
    change: { f0: 'All crossings to the outer islands are running again' },
    long: { f0: SENTENCE, f1: SENTENCE },
  },
  RU3: {
    page: 'RU3/RU3.html',
    data: { f0: 'Ingrid Vasstrøm-Okafor', f1: 'Harbour master, Halvik' },
    change: { f0: 'Bo Li', f1: 'Deputy harbour master' },
    long: { f0: NAME, f1: SENTENCE },
  },
  'RU3-2Row': {
    page: 'RU3-2Row/RU3-2Row.html',
    data: { f0: 'Ingrid Vasstrøm-Okafor', f1: 'Harbour master, Halvik' },
    change: { f0: 'Bo Li', f1: 'Deputy harbour master' },
    long: { f0: NAME, f1: SENTENCE },
  },
  NewsBox: {
    page: 'NewsBox/NewsBox.html',
    data: {
      f0: 'The harbour wall holds',
      f1: 'Divers found no cracks below the waterline. The port opens for all ships on Thursday at six.',
      f2: 'Halvik',
    },
    change: { f0: 'Port opens a day early', f1: 'The first ship is expected at noon.' },
    long: { f0: SENTENCE, f1: `${SENTENCE}. ${SENTENCE}. ${SENTENCE}.`, f2: SENTENCE },
  },
  Spotlight: {
    page: 'Spotlight/Spotlight.html',
    data: {
      f0: 'The sea gave us an hour, and we used every minute of it.',
      f1: 'Ingrid Vasstrøm-Okafor',
      f2: 'Harbour master',
    },
    change: { f0: 'Nobody was left on the islands.' },
    long: { f0: `${SENTENCE}. ${SENTENCE}.`, f1: NAME, f2: SENTENCE },
  },
  Ticker: {
    page: 'Ticker/Ticker.html',
    data: { f0: LATEST, f1: 'Latest' },
    change: { f0: 'Power is back in the whole of Port Ansel\nHalvik win 3–1' },
    long: { f0: SENTENCE, f1: SENTENCE },
  },
  Weather: {
    page: 'Weather/weather.html',
    data: { f0: 'Halvik', f1: '12°', f2: 'Sun and clouds', f3: 'Wind 9 m/s from the west' },
    change: { f1: '9°', f2: 'Rain', f3: 'Gusts in the evening' },
    long: { f0: NAME, f1: 'minus 12 degrees', f2: 'Thunder', f3: SENTENCE },
  },
  EarthAnimation: background('EarthAnimation/Earth Animation.html'),
  NewsHeadline: {
    page: 'NewsHeadline/wrapper.html',
    data: { f0: 'Storm closes the outer islands', f1: 'Breaking' },
    change: { f0: 'Ferries bring 400 people to safety' },
    long: { f0: SENTENCE, f1: SENTENCE },
  },
  NewsSpotlight: {
    page: 'NewsSpotlight/wrapper.html',
    data: { f0: '9 of 12', f1: 'ferries are running again this morning', f2: 'Halvik Port Authority' },
    change: { f0: '11 of 12' },
    long: { f0: SENTENCE, f1: SENTENCE, f2: SENTENCE },
  },
  NewsTicker: {
    page: 'NewsTicker/wrapper.html',
    data: { f0: LATEST, f1: 'News' },
    change: { f0: 'Power is back in the whole of Port Ansel\nHalvik win 3–1' },
    long: { f0: SENTENCE, f1: SENTENCE },
  },
  NewsBadge: {
    page: 'NewsBadge/wrapper.html',
    data: { f0: 'Live', f1: 'Halvik harbour' },
    change: { f1: 'Port Ansel' },
    long: { f0: NAME, f1: SENTENCE },
  },
  'RU3-Solid': {
    page: 'RU3-Solid/RU3-Solid.html',
    data: { f0: 'Ingrid Vasstrøm-Okafor', f1: 'Harbour master, Halvik' },
    change: { f0: 'Bo Li', f1: 'Deputy harbour master' },
    long: { f0: NAME, f1: SENTENCE },
  },
  'RU3-Solid-QR': {
    page: 'RU3-Solid-QR/RU3-Solid-QR.html',
    data: { f0: 'Ingrid Vasstrøm-Okafor', f1: 'Harbour master, Halvik', f2: 'halvik.example/port' },
    change: { f0: 'Bo Li', f1: 'Deputy harbour master' },
    long: { f0: NAME, f1: SENTENCE, f2: `https://halvik.example/${'port/'.repeat(40)}` },
  },
  'Solid-Time': {
    page: 'Solid-Time/Solid-Time.html',
    data: { f0: 'Halvik', f1: 'Europe/Oslo' },
    change: { f0: 'Port Ansel', f1: 'America/Halifax' },
    long: { f0: NAME },
  },
  'Ticker-Solid': {
    page: 'Ticker-Solid/Ticker-Solid.html',
    data: { f0: LATEST },
    change: { f0: 'Power is back in the whole of Port Ansel\nHalvik win 3–1' },
    long: { f0: SENTENCE },
  },
  Barcode: {
    page: 'Barcode/Barcode.html',
    data: { f0: 'Night Ferry, the book', f1: 'In every bookshop from Thursday', f2: '9780201379624' },
    change: { f0: 'Free crossing', f1: 'Show this at the pier until Sunday', f2: 'HALVIK24' },
    long: { f0: NAME, f1: SENTENCE, f2: 'Halvik-Port-Ansel-2027-01-14-19:47' },
  },
  'QR-Barcode': {
    page: 'QR-Barcode/QR-Barcode.html',
    data: { f0: 'Vote now', f1: 'halvik.example/vote', f2: 'halvik.example/vote' },
    change: { f0: 'Last minute' },
    long: { f0: NAME, f1: SENTENCE, f2: `https://halvik.example/${'port/'.repeat(40)}` },
  },
  AbstractWaves: background('AbstractWaves/abstractwaves.html'),
  BlurredLines: background('BlurredLines/blurredlines.html'),
  CascadingWaves: background('CascadingWaves/cascadingwaves.html'),
  Connections: background('Connections/Connections.html'),
  FloatingColours: background('FloatingColours/FloatingColours.html'),
  FloatingDots: background('FloatingDots/FloatingDots.html'),
  LiquidMorphingBlobs: background('LiquidMorphingBlobs/LiquidMorphingBlobs.html'),
  PolygonWaves: background('PolygonWaves/polygonwaves.html'),
  Stripes: background('Stripes/Stripes.html'),
  TextStripes: {
    page: 'TextStripes/TextStripes.html',
    data: { f0: 'The Harbour Hour' },
    change: { f0: 'Night Ferry' },
    long: { f0: SENTENCE },
  },
  Trimesh: background('Trimesh/Trimesh.html'),
  ColourWaves: background('ColourWaves/colourwaves.html'),
  SweepEffect: background('SweepEffect/SweepEffect.html'),
  SweepEffectUp: background('SweepEffectUp/SweepEffectUp.html'),
  SweepEffectDown: background('SweepEffectDown/SweepEffectDown.html'),
  SweepEffectRight: background('SweepEffectRight/SweepEffectRight.html'),
  Scoreboard: { page: 'Scoreboard/scoreboard.html', data: MATCH, change: { f1: '3' }, long: LONG_MATCH },
  ScoreboardSmall: {
    page: 'Scoreboard/scoreboardSmall.html',
    data: { ...MATCH, f0: 'HAL', f2: 'ANS' },
    change: { f1: '3' },
    long: LONG_MATCH,
  },
  Goal: {
    page: 'Goal/goal.html',
    data: { f0: 'Halvik', f1: '3', f2: 'Ada Nkemelu, 68’', f3: 'Goal' },
    change: { f2: 'Eva Novak, 68’' },
    long: { f0: NAME, f1: '3–2 (11–10)', f2: NAME, f3: SENTENCE },
  },
  TeamLineup: {
    page: 'TeamLineup/TeamLineup.html',
    data: { f0: 'Halvik', f1: '4–3–3', f2: PLAYERS, f3: BENCH, f4: 'Bench' },
    change: { f2: PLAYERS.replace('Chen Wei', 'Mia Berg') },
    long: { f0: NAME, f1: SENTENCE, f2: PLAYERS.replaceAll(/ .*/g, ` ${NAME}`), f3: `${BENCH}\n${NAME}`, f4: SENTENCE },
  },
  Confetti: background('Confetti/confetti.html'),
  Snow: background('Snow/snow.html'),
  BroadcastSchedule: {
    page: 'BroadcastSchedule/Broadcast Schedule.html',
    data: { f0: 'Tonight', f1: PROGRAMMES, f2: '' },
    change: { f1: PROGRAMMES.replace('The Late News', 'The News at Eleven') },
    long: { f0: SENTENCE, f1: PROGRAMMES.replaceAll(/ .*/g, ` ${SENTENCE}`) },
  },
  ValueScale: {
    page: 'Analytics/ValueScale.html',
    data: { f0: 'Possession, Halvik', f1: 41, f2: '%', f3: 0, f4: 100, f5: 'After 67 minutes' },
    change: { f1: 62 },
    long: { f0: SENTENCE, f1: 1_250_000, f2: 'passengers', f4: 2_000_000, f5: SENTENCE },
  },
  EndCredits: {
    page: 'EndCredits/End-Credits.html',
    data: { f0: 'The Harbour Hour', f1: CREDITS, f2: '© Merrow 2027' },
    change: { f1: CREDITS.replace('Chen Wei', 'Mia Berg') },
    long: { f0: SENTENCE, f1: `${SENTENCE}: ${NAME}\n${CREDITS}`, f2: SENTENCE },
  },
};
