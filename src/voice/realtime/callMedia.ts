/** What a call needs of the browser. */
export interface CallMedia {
  isSupported(): boolean;
  captureMicrophone(): Promise<MediaStream>;
  createPeer(): RTCPeerConnection;
  /** A hidden element that plays the assistant's voice. */
  createSpeaker(): Pick<HTMLAudioElement, 'srcObject' | 'remove'>;
}

export const browserCallMedia: CallMedia = {
  // Browsers hide the microphone from pages that are neither HTTPS nor local.
  isSupported: () => typeof RTCPeerConnection === 'function' && Boolean(navigator.mediaDevices?.getUserMedia),
  captureMicrophone: () =>
    navigator.mediaDevices.getUserMedia({
      audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: true, channelCount: 1 },
    }),
  createPeer: () => new RTCPeerConnection(),
  createSpeaker() {
    const audio = Object.assign(document.createElement('audio'), { autoplay: true, hidden: true });
    audio.dataset.zlmRealtimeAudio = 'true';
    return document.body.appendChild(audio);
  },
};
