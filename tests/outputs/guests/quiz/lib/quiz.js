// Bundled for browsers by the quiz department.
class Quiz extends HTMLElement {
  constructor() {
    super();
    // -1 is off air, 0 shows the question, 1 adds the answers and 2 marks the right one.
    this.step = -1;
    this.root = document.createElement('section');
    this.root.style.cssText =
      'position:absolute;inset:200px 360px;color:#fff;font:48px serif;transition:opacity .3s;opacity:0';
  }
  load({ data }) {
    this.append(this.root);
    this.data = data;
    this.draw();
    return Promise.resolve();
  }
  dispose() {
    this.root.remove();
    return Promise.resolve();
  }
  draw() {
    const answers = this.data.answers.map((answer, i) => {
      // Answers are counted from 1 in the data, so right: 2 marks the one at index 1.
      const right = this.step === 2 && i + 1 === this.data.right;
      return `<li style="${right ? 'background:#2b8' : 'background:#235'}">${answer.toUpperCase()}</li>`;
    });
    this.root.innerHTML = `<h1>${this.data.question}</h1>${this.step > 0 ? `<ol>${answers.join('')}</ol>` : ''}`;
    this.root.style.opacity = this.step < 0 ? 0 : 1;
  }
  updateAction({ data }) {
    // This comes before the data are kept, so a refused change leaves the picture as it was.
    if (data.right > data.answers.length) {
      return Promise.resolve({ statusCode: 422, statusMessage: 'There is no such answer' });
    }
    this.data = data;
    this.draw();
    return Promise.resolve();
  }
  playAction({ delta, goto }) {
    // goto wins over delta, and without either it goes on by one: from -1 to 0, and from 2 to 3,
    // which the next line turns into -1, off air.
    this.step = goto ?? this.step + (delta ?? 1);
    if (this.step >= 3) this.step = -1;
    this.draw();
    return Promise.resolve({ statusCode: 200, currentStep: this.step < 0 ? undefined : this.step });
  }
  stopAction() {
    this.step = -1;
    this.draw();
    // The wait is as long as the opacity transition of .3s, so the promise resolves when the fade
    // should be over.
    return new Promise((done) => setTimeout(done, 300));
  }
  customAction({ id, payload }) {
    if (id === 'mark') this.root.querySelectorAll('li')[payload.index].style.outline = '4px solid gold';
    return Promise.resolve({ statusCode: 200 });
  }
}

export { Quiz as default };
