import { type FloodObservation, floodPackUrl } from '../../../../contract/floodEvent.ts';
import type { RenderGovernor } from '../../../app/renderGovernor.ts';
import { createEvidenceFrame, type EvidencePicture, loadEvidencePoster, paintEvidenceFrame } from './cardPicture.ts';

/** A card's picture as the overlay takes it: it is drawn again when its stamp changes. */
export interface EvidenceFrame {
  frame: HTMLCanvasElement | null;
  stamp: number;
  /** Without a picture, with its poster. */
  repaint(picture?: EvidencePicture, mediaProgress?: number): void;
}

/** Paints the card at once, and again when its poster has come. Canvas and poster are freed with the signal. */
export function openEvidenceFrame(
  observation: FloodObservation,
  render: RenderGovernor,
  signal: AbortSignal,
): EvidenceFrame {
  const { posterPath, posterUrl } = observation.media;
  let poster: ImageBitmap | null = null;
  const card: EvidenceFrame = {
    frame: createEvidenceFrame(observation),
    stamp: 1,
    repaint(picture, mediaProgress) {
      if (!card.frame || !paintEvidenceFrame(card.frame, observation, picture ?? poster, mediaProgress)) return;
      card.stamp += 1;
      render.governorRequestRender(picture ? 'bhote-koshi-evidence-video-frame' : 'bhote-koshi-evidence-poster');
    },
  };
  signal.addEventListener('abort', () => {
    poster?.close();
    if (card.frame) card.frame.width = 0;
    card.frame = null;
  });

  const address = posterPath ? floodPackUrl(posterPath) : posterUrl;
  if (!address) return card;
  loadEvidencePoster(address, { signal }).then(
    (bitmap) => {
      if (signal.aborted) return bitmap.close();
      poster = bitmap;
      card.repaint();
    },
    (error) => signal.aborted || console.warn(`[Data:BhoteKoshi] Evidence poster failed for ${observation.id}:`, error),
  );
  return card;
}
