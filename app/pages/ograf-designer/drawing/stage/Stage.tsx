/*
 * Turns presses, drags, double clicks and dropped files on the stage into changes of the board,
 * and shows the drawing or its trial there. Pointer positions go through the view into picture
 * units before layers are looked up or placed. With the select tool a press picks a layer and
 * hands the drag to moveSelected; with a shape tool the drag is followed and then ends in a placed
 * layer. The drawn picture lives outside React and is kept up to date by effects, while the marks
 * lie over it in screen pixels.
 */
import { type DragEvent, type MouseEvent, type PointerEvent, useLayoutEffect, useRef, useState } from 'react';
import { createPicture } from '../../../../graphics/designer/inDesigner.ts';
import type { Box, Point } from '../../../../shared/designer/boxes.ts';
import { CANVAS } from '../../../../shared/designer/document.ts';
import type { LayerType } from '../../../../shared/designer/layerState.ts';
import { board, select } from '../state/board.ts';
import { addPhotos } from '../state/photos.ts';
import { useScene } from '../state/scene.ts';
import { layerAt } from './boxes.ts';
import { Empty } from './Empty.tsx';
import { showFootage } from './footageInPicture.ts';
import { follow, moveSelected } from './hands.ts';
import { Marks } from './Marks.tsx';
import { place } from './place.ts';
import { TriedGraphic } from './TriedGraphic.tsx';
import { boxOnScreen, useView, type View } from './view.ts';

/** The picture, and room around it for what is still outside. Here one draws and moves layers by hand. */
export function Stage() {
  const stage = useRef<HTMLElement>(null);
  const view = useView(stage);
  const scene = useScene();
  const { document, time, tool, tab, selected } = board.use((state) => state);
  const [drawn, setDrawn] = useState<Box | null>(null);
  const isTrying = tab === 'try';

  const press = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0 || isTrying) return;
    const point = inPicture(view, stage.current!, event);
    // These two tools draw nothing by hand, so a press only goes back to selecting.
    if (tool === 'template' || tool === 'video') return board.set({ tool: 'select' });
    if (tool !== 'select') return drawLayer(event, point);
    const hit = layerAt(scene, point, time, selected);
    const choose = () => (hit ? chosenWith(hit.id, event.shiftKey) : select());
    // Beside the words of a selected text, a drag moves the text all the same; a click means what lies behind.
    const isInFrame = layerAt(scene, point, time, selected, selected) !== hit;
    if (!isInFrame) choose();
    // The board is read afresh because choose may just have changed it, while `selected` is still
    // that of the last render. With nothing selected there is nothing to drag.
    if (board.get().selected.length) moveSelected(event, view, isInFrame ? choose : undefined);
  };
  const drawLayer = (event: PointerEvent<HTMLElement>, from: Point) => {
    // Stays null until the pointer has really moved, which tells place to use a usual size. The
    // end callback needs this variable, as `drawn` in its closure would still be the value from
    // the press.
    let box: Box | null = null;
    follow(
      event,
      view,
      (by, { shiftKey }) => {
        box = between(from, by, shiftKey);
        setDrawn(box);
      },
      () => {
        setDrawn(null);
        place(tool as LayerType, from, box);
      },
    );
  };
  const enter = (event: MouseEvent) => {
    const hit = !isTrying && layerAt(scene, inPicture(view, stage.current!, event), time, selected);
    if (!hit) return;
    select(hit.id);
    board.set({ tab: 'layer' });
    // Waits until the layer tab has had a chance to render, as the text field is looked up in the
    // page.
    if (hit.type === 'text') setTimeout(typeText);
  };
  const drop = (event: DragEvent) => {
    event.preventDefault();
    void addPhotos([...event.dataTransfer.files], inPicture(view, stage.current!, event));
  };
  return (
    <main
      ref={stage}
      className={`board ${tool === 'select' ? '' : 'drawing-tool'}`}
      aria-label="Picture"
      onPointerDown={press}
      onDoubleClick={enter}
      onDragOver={(event) => event.preventDefault()}
      onDrop={drop}
    >
      <div
        className="frame"
        style={{
          left: view.left,
          top: view.top,
          width: CANVAS.width * view.scale,
          height: CANVAS.height * view.scale,
        }}
      >
        <div className="scaled" style={{ transform: `scale(${view.scale})` }}>
          {isTrying ? <TriedGraphic /> : <DrawnPicture />}
        </div>
      </div>
      {!isTrying && <Marks view={view} drawn={drawn && boxOnScreen(view, drawn)} />}
      {!document.layers.length && !isTrying && !drawn && <Empty />}
    </main>
  );
}

/** The very picture of the outputs, at the time at which the timeline stands. */
function DrawnPicture() {
  const host = useRef<HTMLDivElement>(null);
  const picture = useRef<ReturnType<typeof createPicture>>(null);
  const { document, time } = board.use((state) => state);
  // Effects run in the order in which they stand: the picture must exist before a document is
  // shown in it, and the document must be shown before going to a time. A new document therefore
  // runs both of the later ones.
  useLayoutEffect(() => {
    picture.current = createPicture(host.current!);
    return () => picture.current!.clear();
  }, []);
  useLayoutEffect(() => picture.current!.show(document), [document]);
  useLayoutEffect(() => {
    picture.current!.goTo(time, true);
    showFootage(picture.current!, document, time);
  }, [document, time]);
  return <div ref={host} />;
}

function inPicture({ scale, left, top }: View, stage: HTMLElement, event: { clientX: number; clientY: number }): Point {
  const corner = stage.getBoundingClientRect();
  // With the stage's corner at 100, left 60 and scale 0.5, a pointer at 260 is at (260 - 100 - 60)
  // / 0.5 = 200 in the picture.
  return { x: (event.clientX - corner.x - left) / scale, y: (event.clientY - corner.y - top) / scale };
}

/**
 * Here `document` is the web page, not the drawing.
 */
const typeText = () => document.querySelector<HTMLTextAreaElement>('.values textarea')?.select();

/** A group is taken as a whole, but for a layer that was entered; with Shift, one more or one less. */
function chosenWith(id: string, isMore: boolean): void {
  const { document, selected, unfolded } = board.get();
  const group = document.groups.find((each) => each.ids.includes(id) && !unfolded.includes(each.id));
  // A layer that is selected by itself stays so when pressed again, instead of growing back into
  // its group.
  const isAlone = selected.length === 1 && selected[0] === id;
  const hit = (!isAlone && group?.ids) || [id];
  // Without Shift, a hit that is already selected changes nothing, so several selected layers can
  // be dragged by any one of them.
  const isIn = hit.every((each) => selected.includes(each));
  // With a selected and b and c in a folded group, Shift on b gives a, b, c; Shift on b again
  // leaves a.
  if (isMore) select(...(isIn ? selected.filter((each) => !hit.includes(each)) : [...selected, ...hit]));
  else if (!isIn) select(...hit);
}

/**
 * Accepts a drag in any direction and gives a box with positive size, at least 1 each way. From
 * (100, 100) by (-30, 50) it is 30 by 50 at (70, 100); made even, 50 by 50 at (50, 100).
 */
function between(from: Point, by: Point, isEven: boolean): Box {
  const side = Math.max(Math.abs(by.x), Math.abs(by.y));
  const [x, y] = isEven ? [side * Math.sign(by.x), side * Math.sign(by.y)] : [by.x, by.y];
  return {
    x: Math.round(Math.min(from.x, from.x + x)),
    y: Math.round(Math.min(from.y, from.y + y)),
    width: Math.max(1, Math.round(Math.abs(x))),
    height: Math.max(1, Math.round(Math.abs(y))),
  };
}
