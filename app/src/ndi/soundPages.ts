const SOUND_PAGES = ['/audio-mixer.html', '/music-player.html'];

/** Beside the controller, these pages follow the outputs, and play and speak on them. */
export const isSoundPage = (url: string): boolean => URL.canParse(url) && SOUND_PAGES.includes(new URL(url).pathname);
