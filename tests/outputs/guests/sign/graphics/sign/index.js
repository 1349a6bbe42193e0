/** Flickers for ever, so its play never ends; and neither does its stop, which waits for the flicker. */
export default class Sign extends HTMLElement {
  async load({ data }) {
    this.innerHTML =
      '<h1 style="position:absolute;right:100px;top:80px;color:#f4a;font:90px sans-serif;display:none"></h1>';
    this.sign = this.firstChild;
    this.sign.textContent = data.text;
    return { statusCode: 200 };
  }
  async updateAction({ data }) {
    this.sign.textContent = data.text;
    return { statusCode: 200 };
  }
  async playAction(options) {
    // A second play, or one without animation, is passed to stopAction, so a renderer that plays
    // again to make a change would lose the sign.
    if (this.flicker || options.skipAnimation) return this.stopAction(options);
    this.sign.style.display = 'block';
    this.flicker = this.sign.animate({ opacity: [1, 0.6, 1] }, { duration: 900, iterations: Infinity });
    // An animation with endless iterations doesn't finish by itself, so the answer below isn't
    // given while it runs.
    await this.flicker.finished;
    return { statusCode: 200, currentStep: 0 };
  }
  async stopAction() {
    // Hiding has to come before the wait, as nothing after it is reached while the flicker goes
    // on.
    this.sign.style.display = 'none';
    await this.flicker.finished;
    return { statusCode: 200 };
  }
  async customAction() {
    return { statusCode: 200 };
  }
  async dispose() {
    return { statusCode: 200 };
  }
}
