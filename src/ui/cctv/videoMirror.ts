const MIN_FRAME_INTERVAL_MS = 1000 / 15;
const MAX_WIDTH_PX = 640;

/** Copies the layer's video into the panel, so that one stream serves both. */
export function startCctvVideoMirror(canvas: HTMLCanvasElement, getVideo: () => HTMLVideoElement | null) {
  const ctx = canvas.getContext('2d');
  const clear = () => ctx?.clearRect(0, 0, canvas.width, canvas.height);
  let mirrored: HTMLVideoElement | null = null;
  let drawnTime = -1;
  let drawnAt = Number.NEGATIVE_INFINITY;
  let frame = requestAnimationFrame(draw);

  function draw(now: number): void {
    frame = requestAnimationFrame(draw);
    const video = getVideo();
    if (video !== mirrored) {
      mirrored = video;
      drawnTime = -1;
      clear();
    }
    if (!video || video.readyState < video.HAVE_CURRENT_DATA || !video.videoWidth) return;
    if (now - drawnAt < MIN_FRAME_INTERVAL_MS || video.currentTime === drawnTime) return;
    const width = Math.min(MAX_WIDTH_PX, video.videoWidth);
    const height = Math.max(1, Math.round((width * video.videoHeight) / video.videoWidth));
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
    drawnAt = now;
    drawnTime = video.currentTime;
    ctx?.drawImage(video, 0, 0, width, height);
  }

  return {
    stop(): void {
      cancelAnimationFrame(frame);
      clear();
    },
  };
}
