/*
 * Checks how rows that play files become commands, and how those commands change what is on air.
 * The first tests take a row through the trimming helpers and playCommand, comparing times in
 * seconds. The next group plays rows one after another by the acts the deck offers, feeding each
 * command back through afterCommand, so that every step starts from the air the last one left. The
 * rest covers the media browser: its folders and search, names that must survive a round trip, and
 * what is known about a file. The rows, look and scene at the top are shared and never changed;
 * tests spread them into copies.
 */
import assert from 'node:assert/strict';
import { describe, it } from 'node:test';
import { type Air, afterCommand, stopCommand } from '../../../shared/air.ts';
import type { MediaClip } from '../../../shared/media.ts';
import { type Known, nameInCatalog, pathInSource } from '../../shared/media/catalogNames.ts';
import { fileKey } from '../../shared/media/files.ts';
import { nameOfFile, shelfOf } from '../../shared/media/shelf.ts';
import { aimAt, NO_AIM } from './aim.ts';
import { clipIn, inBounds, lasting, ofLength, playCommand, playingPart, rowOf, soundCommand } from './clip.ts';
import { changesOf, type Look } from './command.ts';
import { type Act, deckOf } from './deck.ts';
import { leftToTell, takeOver } from './places.ts';
import type { Row } from './rundown.ts';
import type { Scene } from './scene.ts';

const LOOK: Look = { colors: null, standardLogoWhiteUrl: null, standardLogoRgbUrl: null, lift: 0 };

/**
 * Holds what stays the same in all scenes here. The five omitted fields are those that show()
 * fills in for each step, so the type makes it supply them.
 */
const SCENE: Omit<Scene, 'rows' | 'air' | 'current' | 'selected' | 'picked'> = {
  fresh: null,
  started: null,
  templates: new Map(),
  faults: new Map(),
  look: LOOK,
  runs: {},
  pictures: {},
  music: {},
  contact: true,
  aim: NO_AIM,
  played: {},
  ended: {},
  desktop: null,
  switchers: null,
};

const file = (name: string, more: Partial<MediaClip> = {}) =>
  ({ connectionId: 3, path: `/clips/${name}`, name, type: 'video', mediaId: 'media_1', ...more }) as MediaClip;

/**
 * Stills get no length of their own, everything else 60 seconds, which the sums below rely on.
 * What is passed as more is spread last and wins over what rowOf gives.
 */
function row(id: number, name: string, more: Partial<Row> = {}, type: MediaClip['type'] = 'video'): Row {
  const base = { id, placement: '', renderTarget: 1, bucketId: null, rowName: name } as const;
  return { ...base, ...rowOf(file(name, { type }), type === 'image' ? 0 : 60), ...more } as Row;
}

describe('a clip', () => {
  it('is as long as what plays between its points', () => {
    const clip = row(1, 'boats.mp4');
    const trimmed = { ...clip, ...playingPart(clipIn(clip), 5, 51) } as Row;
    // Playing 5 to 51 of 60 seconds lasts 46 and leaves 9 at the end: videoTrimEnd counts back
    // from the end of the file, not from its start.
    assert.deepEqual([trimmed.duration, trimmed.videoTrimStart, trimmed.videoTrimEnd], [46, 5, 9]);
    const { trimStart, playbackDuration, duration } = playCommand(trimmed).ndiVideo;
    assert.deepEqual([trimStart, playbackDuration, duration], [5, 46, 60]);
    // Untrimmed, the row ends where its file does, so the command carries 0 for both lengths. Only
    // hold still counts from the row: 60 seconds less the 20 it is late makes 40.
    const whole = playCommand(clip, 20);
    const { playbackDuration: untilEnd, duration: ofFile } = whole.ndiVideo;
    assert.deepEqual(
      [whole.hold, untilEnd, ofFile],
      [40, 0, 0],
      'to the end of a file that may be a longer one by now',
    );
    // The start stays at 5 and the end moves to 15, so 45 of the 60 seconds are cut off behind it.
    assert.deepEqual(lasting(trimmed, 10), { videoTrimStart: 5, videoTrimEnd: 45, duration: 10 });
    assert.equal(playingPart(clipIn(clip), 0, 90).duration, 60, 'no file is longer than itself');
    // A start of 70 lies behind the end at 60. It is pulled back to SHORTEST_SECONDS before the
    // end, so the length never gets zero or negative.
    assert.ok(Number(playingPart(clipIn(clip), 70, 60).duration) > 0);

    // rowOf without seconds sets only the duration to 0 and leaves the 60 seconds that row()
    // stored as the file's length. Both fields must be emptied by hand for the length to be
    // unknown.
    const unknown = {
      ...clip,
      ...rowOf(file('live.mp4')),
      ...ofLength(0),
      videoOriginalDuration: null,
      tricasterDuration: null,
    };
    assert.equal(playCommand({ ...unknown, ...playingPart(clipIn(unknown), 4, 0) }).ndiVideo.playbackDuration, 0);
    // A still has no part to choose, so no trim fields may appear beside its duration.
    assert.deepEqual(lasting(row(2, 'custard.png', {}, 'image'), 8), { duration: 8 });
  });

  it('of a record library counts from where its part of the file begins, also when the library moves that', () => {
    const asset = { sourceType: 'record_library', path: 'asset~1~04.mp4', name: 'Regatta' };
    const clip = { ...row(1, ''), ...rowOf(file('', asset), 20) } as Row;
    // The row name is empty here, so the name in the command falls back to the title that rowOf
    // kept from the library.
    const timesOf = (each: Row, late = 0) => {
      const { name, recordSource, recordStart, trimStart, playbackDuration } = playCommand(each, late).ndiVideo;
      return [name, recordSource, recordStart, trimStart, playbackDuration];
    };
    // The part is 20 seconds long, as the row already knows, so only recordStart changes. Two
    // seconds late, it begins at 30 + 2 in the file and has 18 left.
    const known = { ...clip, ...inBounds(clip, { start: 30, end: 50 }) } as Row;
    assert.deepEqual(timesOf(known, 2), ['Regatta', true, 32, 2, 18]);
    assert.deepEqual(inBounds(known, { start: 30, end: 50 }), {}, 'nothing is stored again');
    const trimmed = { ...known, ...playingPart(clipIn(known), 5, 18) } as Row;
    // The part shrinks from 20 to 10 seconds. The chosen start at 5 stays, the end at 18 is cut to
    // 10, so 5 seconds play from 40 + 5 in the file.
    const shorter = { ...trimmed, ...inBounds(trimmed, { start: 40, end: 50 }) } as Row;
    assert.deepEqual(timesOf(shorter), ['Regatta', true, 45, 5, 5]);
    // This row played its whole part from 0, so it grows with the new bounds to all 60 seconds
    // instead of keeping its former 20.
    assert.deepEqual(timesOf({ ...known, ...inBounds(known, { start: 0, end: 60 }) } as Row).slice(2), [0, 0, 60]);
  });

  it('changes only its sound while it is on air', () => {
    const clip = row(1, 'boats.mp4');
    let air = afterCommand(new Map(), playCommand(clip), 1, 0);
    const edited = { ...clip, muted: true, gain: 0.5, renderTarget: 2 as const };
    // A function, because air is replaced below and each call has to compare with the current one.
    // The row's new output is edited too, but must not be listed as a change.
    const changes = () => changesOf(edited, undefined, air.get('1'), LOOK).map(({ label, was }) => `${label}: ${was}`);
    assert.deepEqual(changes(), ['Sound: with sound', 'Level: 0 dB']);
    air = afterCommand(air, soundCommand(edited), 1, 1000);
    assert.deepEqual(changes(), []);
    assert.equal(clipIn({ ...edited, gain: null }).gain, 1, 'a first change was taken back');
    // The sound command must not take the place of the one that started the clip: what is on air
    // is still noted as playing.
    assert.equal(air.get('1')?.command.ndiVideo?.action, 'play');
    assert.equal(afterCommand(air, stopCommand('1'), 1, 2000).size, 0);
  });
});

describe('a clip after a clip', () => {
  // One row for each way of sharing a picture: opaque, see-through, sound only, on both outputs,
  // and a still. Ids are used as row numbers in the steps below.
  const rows = [
    row(1, 'boats.mp4'),
    row(2, 'dusk.mp4'),
    row(3, 'beam.webm', { preserveAlpha: true }),
    row(4, 'gulls.wav', {}, 'audio'),
    row(5, 'both.mp4', { renderTarget: 'both' }),
    row(6, 'custard.png', {}, 'image'),
  ];
  /** Plays rows as the keys do; gives what is left on air, and who was told to go out. */
  function show(...steps: ['in' | 'next', number][]) {
    let air: Air = new Map();
    let current: string | null = null;
    let told: string[] = [];
    for (const [key, id] of steps) {
      // Being selected and picked makes the row the target of "next" too, but only while something
      // is on air. That is why each sequence starts with "in".
      const scene: Scene = { ...SCENE, rows, air, current, selected: String(id), picked: true };
      const act: Act = deckOf({ ...scene, aim: aimAt(scene, 0) })[key].act!;
      const coming = rows.find((each) => String(each.id) === act.in)!;
      const command = takeOver(coming, act.out ?? []);
      // Has to be worked out before air changes, since it looks at what was on air when the key
      // was pressed. The stops follow after the new clip has started.
      const out = leftToTell(command, coming, act.out ?? [], air);
      air = afterCommand(air, command, coming.renderTarget, 0);
      for (const leaving of out) air = afterCommand(air, stopCommand(leaving.key), 1, 0);
      told = out.map((leaving) => leaving.key);
      current = act.in!;
    }
    return { onAir: [...air].map(([key, { outputs }]) => `${key} on ${outputs.join('+')}`), told };
  }

  it('needs no "out" between them, so that the picture is never empty', () => {
    assert.deepEqual(show(['in', 1], ['next', 2]), { onAir: ['2 on 1'], told: [] });
    assert.deepEqual(show(['in', 1], ['next', 6]), { onAir: ['6 on 1'], told: [] });
    assert.deepEqual(show(['in', 3], ['next', 1], ['next', 3]), { onAir: ['3 on 1'], told: [] });
    // Row 5 loses only output 1 to the newcomer and goes on alone on output 2.
    assert.deepEqual(show(['in', 5], ['in', 1]), { onAir: ['5 on 2', '1 on 1'], told: [] });
  });

  it('leaves none behind it that another window plays at the same moment', () => {
    const [opaque, , transparent] = rows as [Row, Row, Row];
    const played = (...coming: Row[]) =>
      coming.reduce<Air>((air, each) => afterCommand(air, takeOver(each, []), 1, 0), new Map());
    // The order decides: an opaque clip ends the see-through one before it, while a see-through
    // one leaves the opaque clip under it playing.
    assert.deepEqual([...played(transparent, opaque).keys()], ['1']);
    assert.deepEqual([...played(opaque, transparent).keys()], ['1', '3']);
  });

  it('tells a web page to go out only where that would stay in the picture', () => {
    const [opaque, , transparent] = rows as [Row, Row, Row];
    const air = afterCommand(new Map(), { itemId: '9', template: '', action: 'web', animation: 'animate-in' }, 1, 0);
    const told = (coming: Row) => leftToTell(takeOver(coming, []), coming, [{ key: '9', outputs: [1] }], air);
    assert.deepEqual([told(opaque).length, told(transparent).length], [0, 1]);
  });

  it('leaves what is seen or heard beside it', () => {
    assert.deepEqual(show(['in', 1], ['in', 3]), { onAir: ['1 on 1', '3 on 1'], told: [] });
    const again = show(['in', 3], ['in', 1], ['in', 3]);
    assert.deepEqual(again, { onAir: ['1 on 1', '3 on 1'], told: [] }, 'what took its place then');
    assert.deepEqual(show(['in', 4], ['in', 1], ['next', 2]), { onAir: ['4 on 1', '2 on 1'], told: [] });
    assert.deepEqual(show(['in', 1], ['in', 3], ['in', 2]), { onAir: ['2 on 1'], told: [] });
    // A sound covers nothing, so the clip before it would stay in the picture and has to be told
    // to go out.
    assert.deepEqual(show(['in', 1], ['next', 4]), { onAir: ['4 on 1'], told: ['1'] });
  });
});

it('the media browser shows folders of all sources as one, and finds words in all of them', () => {
  const files = [
    file('title.mp4'),
    file('a.mp4', { virtualFolder: 'Regatta/Heats' }),
    file('b.wav', { virtualFolder: 'Regatta', type: 'audio', connectionId: 4 }),
    file('c.mp4', { virtualFolder: 'Regatta old' }),
  ];
  const names = (text: string, folder: string, type: MediaClip['type'] | null = null) => {
    const shelf = shelfOf(files, { text, folder, type });
    return [
      ...shelf.folders.map(({ path, files: inside }) => `${path} ${inside.length}`),
      ...shelf.files.map(({ name }) => name),
    ];
  };
  // Files in subfolders count for the folder above, hence 2 in Regatta. "Regatta old" merely
  // begins with the same letters and must stay a folder of its own.
  assert.deepEqual(names('', ''), ['Regatta 2', 'Regatta old 1', 'title.mp4']);
  assert.deepEqual(names('', 'Regatta'), ['Regatta/Heats 1', 'b.wav']);
  assert.deepEqual(names('', '', 'audio'), ['Regatta 1']);
  // Typed words are looked for beyond the open folder, and folder names count as well: b.wav is
  // found only through "Regatta".
  assert.deepEqual(names('regatta a', 'Regatta old'), ['a.mp4', 'b.wav', 'c.mp4']);
});

it('a file is found again by its name in the catalog, whatever its source calls it', () => {
  const source = (sourceType: string, url: string) => ({ id: 1, name: 'Disk', sourceType, url });
  // Paths below the source's own folder lose that part. For a tricaster, drive D: is left out of
  // the name, and another drive such as E: has to stay in it, or the way back would lead to the
  // wrong drive.
  const cases: [ReturnType<typeof source>, path: string, name: string][] = [
    [source('local_folder', '/clips'), '/clips/Regatta/boats 夜.mp4', 'Regatta/boats 夜.mp4'],
    [source('local_folder', '/clips'), '/clips/a: opening.mp4', 'a: opening.mp4'],
    [source('local_folder', 'D:\\Clips'), 'D:\\Clips\\Regatta\\a.mov', 'Regatta/a.mov'],
    [source('tricaster', 'http://10.0.0.2'), 'D:\\Media\\Clips\\a.mov', 'Media/Clips/a.mov'],
    [source('tricaster', 'http://10.0.0.2'), 'E:\\Media\\a.mov', 'E:/Media/a.mov'],
    [source('media_server', 'http://10.0.0.3:9156'), 'Choir/a.mp4', 'Choir/a.mp4'],
    [source('record_library', 'https://10.0.0.4'), '12~A1b2', '12~A1b2'],
  ];
  for (const [from, path, name] of cases) {
    assert.deepEqual([nameInCatalog(from, path), pathInSource(from, name)], [name, path]);
  }
});

it('the media browser goes by what people said of a file', () => {
  const files = [file('boats.mp4'), file('fog.mp4')];
  const [boats, fog] = files.map(fileKey);
  const known = {
    [boats!]: { name: 'boats', tags: ['night'], source: 'discovered' },
    [fog!]: { name: 'Forecast', tags: [], source: 'hidden' },
  } as unknown as Known;
  const found = (text: string, isHidden = false) =>
    shelfOf(files, { text, folder: '', type: null, isHidden }, known).files.map((each) => nameOfFile(each, known));
  // The hidden file is missing even when its own name is typed; it takes the last argument of
  // found to see it.
  assert.deepEqual([found(''), found('#night'), found('forecast')], [['boats.mp4'], ['boats.mp4'], []]);
  assert.deepEqual([found('', true), found('forecast', true)], [['Forecast'], ['Forecast']]);
  // Only "News/2024/May" is listed, yet opening News must offer "2024", the step between, though
  // no file lies in it.
  const { folders } = shelfOf(files, { text: '', folder: 'News', type: null }, known, ['News', 'News/2024/May']);
  assert.deepEqual(folders, [{ name: '2024', path: 'News/2024', count: 0, files: [] }], 'empty ones can be opened too');
});
