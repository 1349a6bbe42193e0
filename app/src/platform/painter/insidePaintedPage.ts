/** Runs in every frame of a painted page before its own scripts. */
export const insidePaintedPage = `(() => {
  // A canvas at an offset is only drawn where it belongs when it has a transform of its own.
  const getContext = HTMLCanvasElement.prototype.getContext;
  HTMLCanvasElement.prototype.getContext = function (...kind) {
    if (!this.style.translate) this.style.translate = '0px';
    try { top.canvasInUse?.(this); } catch {}
    return getContext.apply(this, kind);
  };

  const shown = ['img', 'image', 'css', 'video', 'iframe'];
  new PerformanceObserver((loaded) => {
    for (const { name, initiatorType } of loaded.getEntries()) {
      const { protocol, origin, pathname } = new URL(name);
      const isForeign = protocol.startsWith('http') && origin !== location.origin;
      if (isForeign && shown.includes(initiatorType) && !/\\.(woff2?|ttf|otf)$/.test(pathname)) pictureMissing(name);
    }
  }).observe({ type: 'resource', buffered: true });
})()`;
