/*
 * Turns a bar chart command into plain layers, a rectangle and a text for each bar, in the order
 * of the bars. The sizes come from the layout, and each style is checked before it is handed out.
 * Input that can't be drawn throws, so a caller gets the whole chart or none of it.
 */
import type { DesignerLayer } from '../document.ts';
import { isColour } from '../layerState.ts';
import type { Command } from './commands.ts';
import { type AiStyle, faultOfStyle } from './style.ts';

type Layout = NonNullable<Command<'barChart'>['layout']>;

/**
 * Stands in only when a command has no layout at all; a given one isn't filled up from it.
 */
const LAYOUT: Layout = { x: 160, y: 210, width: 1200, height: 600, gap: 40, fontSize: 40, labelHeight: 100 };

export interface ChartLayer {
  id: string;
  type: DesignerLayer['type'];
  name: string;
  text?: string;
  style: AiStyle;
}

/** The layers of a bar chart: each bar stands on one base line, with its percentage below it. */
export function chartLayers({ id, bars, layout = LAYOUT, textColor = '#ffffff' }: Command<'barChart'>): ChartLayer[] {
  const { x, y, width, height, gap, fontSize, labelHeight } = layout;
  if (!bars.length) throw new Error('A chart needs at least one bar');
  if (gap < 0) throw new Error('layout.gap must be a width from 0');
  // Gaps lie only between bars: four bars in the default layout are (1200 − 3 × 40) / 4 = 270
  // wide.
  const barWidth = (width - gap * (bars.length - 1)) / bars.length;
  // Percentages stand on one line, whether a name is below them or not.
  const lineHeight = bars.some(({ label }) => label) ? labelHeight / 2 : labelHeight;
  return bars.flatMap(({ value, color, label }, i): ChartLayer[] => {
    if (value < 0 || value > 100) throw new Error(`Bar ${i + 1} has the value ${value}, which must be from 0 to 100`);
    if (![color, textColor].every(isColour)) throw new Error('Colours must be #RRGGBB or transparent');
    const left = x + i * (barWidth + gap);
    // At 25 of 100 a default bar is 150 tall and starts at 210 + 600 − 150 = 660. A value of 0
    // still gets a height of 1.
    const tall = Math.max(1, (height * value) / 100);
    const words = `${value} %`;
    // The text is wider than its bar by half a gap on either side, so neighbouring texts meet
    // without overlapping.
    return [
      {
        id: `${id}_bar_${i + 1}`,
        type: 'rect',
        name: `Bar ${label || i + 1}`,
        style: checked({ x: left, y: y + height - tall, width: barWidth, height: tall, fill: color, roundness: 0 }),
      },
      {
        id: `${id}_value_${i + 1}`,
        type: 'text',
        name: `Value ${label || i + 1}`,
        text: label ? `${words}\n${label}` : words,
        style: checked({
          x: left - gap / 2,
          y: y + height,
          width: barWidth + gap,
          height: label ? labelHeight : lineHeight,
          fontSize,
          fill: textColor,
          textAlign: 'center',
        }),
      },
    ];
  });
}

function checked(style: AiStyle): AiStyle {
  // The fault is worded to complete the sentence that is thrown.
  const fault = faultOfStyle(style);
  if (fault) throw new Error(`The chart ${fault}`);
  return style;
}
