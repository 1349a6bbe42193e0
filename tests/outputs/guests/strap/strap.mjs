/** A lower third: one step in, the next one out. */
export default class Strap extends HTMLElement {
  #onAir = false;

  async load(params) {
    if (params.renderType !== 'realtime') return { statusCode: 400, statusMessage: 'Only real time' };
    this.attachShadow({ mode: 'open' }).innerHTML = `
      <style>
        div { position: absolute; left: 120px; bottom: 110px; padding: 18px 32px; color: #fff; font: 40px sans-serif; opacity: 0 }
        small { display: block; font-size: 26px }
      </style>
      <div><b></b><small></small></div>`;
    this.#fill(params.data);
    return { statusCode: 200 };
  }

  async dispose(params) {
    const { ...rest } = params;
    this.shadowRoot.innerHTML = '';
    return { statusCode: 200, ...rest };
  }

  async updateAction(params) {
    this.#fill(params.data);
    return { statusCode: 200 };
  }

  async playAction(params) {
    const { delta = 1, goto, skipAnimation = false } = params;
    // On air counts as step 0 and off air as -1. A plain play gives -1 + 1 = 0 and brings the
    // strap in; the next gives 0 + 1 = 1 and takes it out. A goto of 0 plays the way in again.
    const step = goto ?? (this.#onAir ? 0 : -1) + delta;
    if (step > 0) return this.stopAction(params);
    this.#onAir = true;
    await this.#move(0, 1, skipAnimation);
    return { statusCode: 200, currentStep: 0 };
  }

  async stopAction(params) {
    // Off air there is nothing to move, and the way out would first make the strap visible, as it
    // starts at opacity 1.
    if (this.#onAir) await this.#move(1, 0, params.skipAnimation);
    this.#onAir = false;
    return { statusCode: 200 };
  }

  async customAction(params) {
    return { statusCode: 400, statusMessage: `No action ${params.id}` };
  }

  #fill({ name, role, station, style }) {
    // The elements come in the order of the document, not of the selector, so the box must stay
    // before its two lines.
    const [box, line, second] = this.shadowRoot.querySelectorAll('div, b, small');
    box.style.background = style.colour;
    line.textContent = name;
    second.textContent = `${role} / ${station}`;
  }

  #move(from, to, skipAnimation) {
    // Coming in goes from (0 - 1) * 200 = -200px to 0, and leaving goes back. 'forwards' holds the
    // last state, without which the box would return to the opacity 0 of its style.
    const steps = { opacity: [from, to], translate: [`${(from - 1) * 200}px 0`, `${(to - 1) * 200}px 0`] };
    const options = { duration: skipAnimation ? 0 : 400, easing: 'ease-out', fill: 'forwards' };
    return this.shadowRoot.querySelector('div').animate(steps, options).finished;
  }
}
