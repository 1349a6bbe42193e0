/*
 * Sets up renderer, scene, camera view, cast and pointer, and keeps them in step with the
 * planner's state. A change of state runs follow, which updates figures and mark and asks for a
 * frame; a camera move or a new size asks for one directly. Whoever opens a stage has to close it,
 * or its subscription and observer go on.
 */
import { ACESFilmicToneMapping, PCFShadowMap, WebGLRenderer } from 'three';
import type { Thing } from '../plan.ts';
import { planner, selectedThing } from '../state.ts';
import { openCast } from './cast.ts';
import { takeHand } from './hand.ts';
import { makeMark } from './marks.ts';
import { openRoom } from './room.ts';
import { openView, type View } from './view.ts';

export interface Stage extends Pick<View, 'look' | 'walk' | 'quarter'> {
  close(): void;
}

/** Draws the plan, and only when something has changed: the outputs of this computer need its processors. */
export function openStage(place: HTMLElement): Stage {
  const renderer = openRenderer();
  const canvas = renderer.domElement;
  const names = document.createElement('div');
  names.className = 'names';
  place.append(canvas, names);

  const view = openView(canvas);
  const scene = openRoom();
  const cast = openCast(scene, names, drawAnew);
  const mark = makeMark();
  scene.add(mark.group);
  takeHand({ canvas, view, cast, mark });

  let isDue = false;
  function draw(): void {
    // However many changes come before the next frame, they are drawn once.
    if (isDue) return;
    isDue = true;
    requestAnimationFrame(() => {
      isDue = false;
      renderer.render(scene, view.camera);
      // After render, which has brought the camera's matrices up to date.
      cast.placeNames(view.camera, place.clientWidth, place.clientHeight);
    });
  }

  let drawn: readonly Thing[] | null = null;
  function follow(): void {
    const state = planner.get();
    const selected = selectedThing(state);
    // Has to come before goRound: it makes and moves the actors that the next line counts on.
    cast.follow(state.things, state.selected);
    mark.goRound(selected && cast.actors.get(selected.id)!);
    // Shadows are drawn again only for another array of things; one changed in place would keep
    // the old shadows.
    if (drawn !== state.things) renderer.shadowMap.needsUpdate = true;
    drawn = state.things;
    draw();
  }

  function drawAnew(): void {
    // A loaded model changes shapes though the plan is the same, so new shadows have to be forced.
    drawn = null;
    follow();
  }

  function fit(): void {
    const { clientWidth, clientHeight } = place;
    // A hidden place has no size, and so no proportions to give the camera.
    if (!clientWidth || !clientHeight) return;
    renderer.setPixelRatio(Math.min(devicePixelRatio, 2));
    renderer.setSize(clientWidth, clientHeight);
    view.fit(clientWidth, clientHeight);
    draw();
  }

  const sized = new ResizeObserver(fit);
  sized.observe(place);
  view.controls.addEventListener('change', draw);
  canvas.addEventListener('webglcontextrestored', drawAnew);
  const forget = planner.subscribe(follow);
  fit();
  view.look('corner');
  follow();

  return {
    ...view,
    close() {
      forget();
      sized.disconnect();
      view.controls.dispose();
      renderer.dispose();
      place.replaceChildren();
    },
  };
}

function openRenderer(): WebGLRenderer {
  const renderer = new WebGLRenderer({ antialias: true });
  renderer.toneMapping = ACESFilmicToneMapping;
  renderer.shadowMap.enabled = true;
  renderer.shadowMap.type = PCFShadowMap;
  // From here on shadows wait for needsUpdate, which follow sets.
  renderer.shadowMap.autoUpdate = false;
  return renderer;
}
