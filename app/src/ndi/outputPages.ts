const OUTPUT_PAGES = ['/audio-mixer.html', '/music-player.html'];

/** Beside the controller, these pages follow the outputs, and play and speak on them. */
export const isOutputPage = (url: string): boolean => URL.canParse(url) && OUTPUT_PAGES.includes(new URL(url).pathname);
