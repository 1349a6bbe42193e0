/**
 * Answers 403 to load but leaves a red text in its element, so a renderer that shows it regardless
 * gives itself away. Its other actions answer 409, and only dispose succeeds.
 */
export default class extends HTMLElement {
  async load() {
    this.innerHTML = '<h1 style="color:red">NO LICENCE</h1>';
    return { statusCode: 403, statusMessage: 'No licence for this renderer' };
  }
  async updateAction() {
    return { statusCode: 409, statusMessage: 'Not loaded' };
  }
  async playAction() {
    return { statusCode: 409, statusMessage: 'Not loaded' };
  }
  async stopAction() {
    return { statusCode: 409, statusMessage: 'Not loaded' };
  }
  async customAction() {
    return { statusCode: 409, statusMessage: 'Not loaded' };
  }
  async dispose() {
    return { statusCode: 200 };
  }
}
