/**
 * Shows a picture with a caption, in a font and with an image that must lie beside the module.
 * load writes interim texts while it waits for each, then fills in the caption through
 * updateAction. Playing and stopping fade the whole element, unless they are told to skip that.
 */
const sleep = (ms) => new Promise((resolve) => setTimeout(resolve, ms));

/** Builds itself in the open, piece by piece, and takes its time for every change. */
export default class extends HTMLElement {
  async load({ data }) {
    this.innerHTML = '<p>LOADING FONT</p>';
    const font = new FontFace('Caption', `url(${new URL('caption.woff2', import.meta.url)})`);
    document.fonts.add(await font.load());
    this.innerHTML = '<p>LOADING PICTURE</p>';
    const picture = new Image();
    picture.src = new URL('./picture.webp', import.meta.url).href;
    await picture.decode();
    this.replaceChildren(picture, document.createElement('p'));
    await this.updateAction({ data });
    // The element hides itself only now, so whoever shows it before load has ended shows the
    // interim texts. playAction clears just the visibility, and colour and font stay.
    this.style.cssText = 'color: white; font: 60px Caption; visibility: hidden';
  }
  async updateAction({ data }) {
    await sleep(100);
    this.querySelector('p').textContent = `${data.caption} (${data.places.join(', ')})`;
  }
  async playAction({ skipAnimation }) {
    this.style.visibility = '';
    if (!skipAnimation) await this.animate({ opacity: [0, 1] }, 200).finished;
  }
  async stopAction({ skipAnimation }) {
    if (!skipAnimation) await this.animate({ opacity: [1, 0] }, 200).finished;
    this.style.visibility = 'hidden';
  }
  async customAction() {}
  async dispose() {
    this.replaceChildren();
  }
}
