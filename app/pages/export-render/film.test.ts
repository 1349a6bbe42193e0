/*
 * Checks how a rundown row becomes an export request and how a long failure reason is shortened.
 * The first test builds a scene by hand and sends its one graphic through graphicsIn, commandOf
 * and requestFor, in the order the page needs them. Nothing is rendered or sent; only the
 * resulting objects are compared.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { defaults } from '../../shared/newsSuitePalette.ts';
import type { Row } from '../controller/model/rundown.ts';
import type { Scene } from '../controller/model/scene.ts';
import type { Template } from '../controller/model/templates.ts';
import { commandOf, graphicsIn, requestFor, shortReason } from './film.ts';

/**
 * The lift of 40 is why the row's y of 70 is expected as 110 in the request.
 */
const look = { colors: null, standardLogoWhiteUrl: null, standardLogoRgbUrl: null, lift: 40 };
const ticker = { name: 'Ticker', filename: 'NewsTicker/wrapper.html', fields: ['duration'], defaultValues: {} };

function sceneOf(template: string, more: Partial<Row> = {}): Scene {
  const row = { id: 7, template, placement: '70,70,bottom-left', duration: 400, fields: '', bucketId: null, ...more };
  const templates = new Map([[ticker.filename, ticker as unknown as Template]]);
  return { rows: [row as Row], templates, faults: new Map<string, string>(), look } as Partial<Scene> as Scene;
}

test('a film is asked for with what In would show, as long as one may be', () => {
  const scene = sceneOf(ticker.filename, { 'field:duration': '9' });
  const [graphic] = graphicsIn(scene);
  // With hold null the row's own 400 s count, but longestHold caps them at 50 fps: 150 s, hence
  // 150_000 ms.
  const wishes = { hold: null, fps: 50, name: null, folder: null };
  const palette = { ...defaults(), primary: '#123456' };
  const request = requestFor(graphic!, commandOf(graphic!, scene, palette), wishes);
  const { lift: _, ...worn } = look;
  assert.deepEqual(request, {
    template: ticker.filename,
    fields: { ...worn, 'field:duration': '9', newsSuitePalette: palette },
    placement: { x: 70, y: 110, origin: 'bottom-left' },
    duration: 150_000,
    fps: 50,
    baseName: 'Ticker 9',
  });
  assert.deepEqual(graphicsIn(sceneOf('__info__')), []);
  assert.deepEqual(graphicsIn(sceneOf('Gone/gone.html')), []);
});

test('of a long reason the last words stand in the list', () => {
  // The closing newline is trimmed first, otherwise the last line would be empty.
  const reason = 'FFmpeg encoding failed: [prores] one\n[mov] two\nNo space left on device\n';
  assert.equal(shortReason(reason), 'FFmpeg encoding failed: … No space left on device');
  assert.equal(shortReason('The browser ended'), 'The browser ended');
});
