import type { DesignerLayer } from '../../../../shared/designer/document.ts';

export function ImageFields(_: { layer: DesignerLayer }) {
  return null;
}
export function TemplateFields(_: { layer: DesignerLayer }) {
  return null;
}
export function FootageFields(_: { layer: DesignerLayer }) {
  return null;
}
