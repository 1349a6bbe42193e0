import type { GraphicData, GraphicPage, OgrafGraphic, Placement } from '../../shared/graphicPage.ts';

/** One graphic on the output: its own page in a frame that covers the whole picture. */
export class GraphicFrame {
  private readonly frame = document.createElement('iframe');
  private readonly graphic: Promise<OgrafGraphic>;
  /** Counts play and stop; a stop that was overtaken must not take the frame away. */
  private turn = 0;

  /** The first of the addresses whose page offers a graphic shows it. */
  constructor(
    private readonly layer: HTMLElement,
    readonly template: string,
    addresses: string[],
  ) {
    this.frame.allow = 'autoplay';
    this.graphic = this.open(addresses);
    layer.append(this.frame);
  }

  async update(data: GraphicData): Promise<void> {
    await (await this.graphic).updateAction({ data });
  }

  async play(): Promise<void> {
    this.turn += 1;
    await (await this.graphic).playAction();
  }

  /** Takes the graphic out and then the frame away; false when it was played again meanwhile. */
  async stop(): Promise<boolean> {
    this.turn += 1;
    const { turn } = this;
    await (await this.graphic).stopAction();
    if (turn !== this.turn) return false;
    this.remove();
    return true;
  }

  remove(): void {
    this.frame.remove();
  }

  /** For graphics that can't place themselves. */
  moveTo({ x, y, origin }: Placement): void {
    const across = origin.endsWith('right') ? -x : x;
    const down = origin.startsWith('bottom') ? -y : y;
    this.frame.style.translate = `${across}px ${down}px`;
  }

  get isShown(): boolean {
    return this.frame.parentElement === this.layer;
  }

  private async open(addresses: string[]): Promise<OgrafGraphic> {
    for (const address of addresses) {
      const loaded = new Promise((done) => this.frame.addEventListener('load', done, { once: true }));
      this.frame.src = address;
      await loaded;
      const page = this.frame.contentWindow as GraphicPage | null;
      await page?.ografReady;
      if (page?.ografComponent) return page.ografComponent;
    }
    throw new Error('its page offers no graphic');
  }
}
