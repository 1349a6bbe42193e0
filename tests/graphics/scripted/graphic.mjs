/** Bars that grow by a pixel in ten milliseconds, each by another clock, and below them one as long as chance has it. */
const CLOCKS = ['frames', 'timer', 'date', 'late', 'chained'];

export default class Scripted extends HTMLElement {
  async load() {
    const style = `i { position: absolute; height: 100px; background: #000 } :host { transition: opacity .4s linear }`;
    const bars = CLOCKS.map((clock, i) => `<i id="${clock}" style="top: ${i * 200}px; width: 0"></i>`);
    const tree = this.attachShadow({ mode: 'closed' });
    tree.innerHTML = `<style>${style}</style>${bars.join('')}<i id="chance" style="top: 1000px"></i>`;
    this.chance = tree.getElementById('chance');
    this.bars = Object.fromEntries(CLOCKS.map((clock) => [clock, tree.getElementById(clock)]));
    return { statusCode: 200 };
  }

  async playAction() {
    const { frames, timer, date, late, chained } = this.bars;
    const [began, dated] = [performance.now(), Date.now()];
    let ticks = 0;
    const draw = () => {
      frames.style.width = `${(performance.now() - began) / 10}px`;
      this.chance.style.width = `${Math.random() * 1000}px`;
      // biome-ignore lint/complexity/useDateNow: so do many graphics
      date.style.width = `${(new Date() - dated) / 10}px`;
      requestAnimationFrame(draw);
    };
    requestAnimationFrame(draw);
    setInterval(() => {
      timer.style.width = `${++ticks * 10}px`;
    }, 100);
    const grow = (bar, duration) =>
      bar.animate({ width: ['0', `${duration / 10}px`] }, { duration, fill: 'forwards' }).finished;
    setTimeout(() => grow(late, 1000).then(() => grow(chained, 3000)), 400);
    return { statusCode: 200, currentStep: 1 };
  }

  /** Says that it is gone when it has only begun to leave. */
  async stopAction() {
    this.style.opacity = 0;
    return { statusCode: 200 };
  }

  async updateAction() {
    return { statusCode: 200 };
  }

  async customAction() {
    return { statusCode: 200 };
  }

  async dispose() {
    return { statusCode: 200 };
  }
}
