/**
 * Writes its values on one line and refuses data that its manifest doesn't allow. The manifest is
 * awaited while the module loads, so the schema is there before any instance is. load makes the
 * hidden line and leaves the rest to updateAction, which asks faultIn first and keeps the old text
 * if there is a fault. Playing and stopping only show and hide the line.
 */
const { schema } = await (await fetch(new URL('forecast.ograf.json', import.meta.url))).json();

/** What its manifest doesn't allow, it doesn't take. */
function faultIn(data) {
  const missing = schema.required.find((name) => !(name in data));
  if (missing) return `${missing} is missing`;
  return Object.keys(data).find((name) => {
    // A name that the schema doesn't know has no type and so is a fault. Without an enum the value
    // is its own only choice, and without a pattern any text matches.
    const { type, pattern = '', enum: choices = [data[name]] } = schema.properties[name] ?? {};
    const isOfType = typeof data[name] === type;
    return !isOfType || !new RegExp(pattern).test(data[name]) || !choices.includes(data[name]);
  });
}

export default class Forecast extends HTMLElement {
  async load({ data }) {
    this.line = document.createElement('p');
    this.line.hidden = true;
    this.append(this.line);
    return this.updateAction({ data });
  }
  async updateAction({ data }) {
    const fault = faultIn(data);
    if (fault) return { statusCode: 400, statusMessage: fault };
    this.line.textContent = Object.keys(schema.properties)
      .map((name) => data[name] ?? 'none')
      .join(' ');
    return { statusCode: 200 };
  }
  async playAction() {
    this.line.hidden = false;
    return { statusCode: 200, currentStep: 0 };
  }
  async stopAction() {
    this.line.hidden = true;
    return { statusCode: 200 };
  }
  async customAction() {
    return { statusCode: 200 };
  }
  async dispose() {
    this.line.remove();
    return { statusCode: 200 };
  }
}
