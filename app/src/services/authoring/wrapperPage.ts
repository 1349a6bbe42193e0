import { scriptJson } from '../../../shared/designer/moduleSource.ts';
import type { GraphicData } from '../../../shared/graphicPage.ts';

/** The page of a graphic that was made from the short form. */
export const wrapperSource = (defaults: GraphicData) =>
  pageSource("'torva-created-' + Math.random().toString(36).slice(2)", defaults);

/** The page of a graphic that was drawn in the designer. */
export const designerWrapperSource = (defaults: GraphicData) => pageSource("'torva-designed-graphic'", defaults);

/** Shows the graphic beside it by itself; whoever frames the page plays it, once `ografReady` has settled. */
function pageSource(tag: string, defaults: GraphicData): string {
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>OGraf graphic</title>
<style>html, body { width: 1920px; height: 1080px; margin: 0; overflow: hidden; background: transparent }</style>
</head>
<body>
<script type="module">
import Graphic from './graphic.mjs';
const tag = ${tag};
customElements.define(tag, Graphic);
const graphic = document.createElement(tag);
document.body.append(graphic);
window.ografComponent = graphic;
window.ografReady = graphic.load({
  data: ${scriptJson(defaults)},
  renderType: 'realtime',
  renderCharacteristics: { resolution: { width: 1920, height: 1080 } },
});
</script>
</body>
</html>
`;
}
