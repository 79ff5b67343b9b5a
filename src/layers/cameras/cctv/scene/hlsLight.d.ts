/** The player without subtitles, encryption and second sound tracks. It comes without types of its own. */
declare module 'hls.js/light' {
  export { default } from 'hls.js';
}
