import {
  ANNOTATION_LABEL_MAX_CHARS,
  ANNOTATION_POINTS_MAX,
  ANNOTATION_TARGET_MAX_CHARS,
  ANNOTATIONS_PER_CALL_MAX,
} from '../../../../contract/localTools/vocabulary.ts';
import { isRecord } from '../../../../contract/values.ts';
import { textOf } from '../args.ts';
import { refusal, type ToolHandler } from '../toolContext.ts';

const NO_ENGINE = 'Annotation engine unavailable';
const TEXT_LIMITS = Object.entries({
  target: ANNOTATION_TARGET_MAX_CHARS,
  toTarget: ANNOTATION_TARGET_MAX_CHARS,
  label: ANNOTATION_LABEL_MAX_CHARS,
});

export const handleAnnotateMap: ToolHandler = async (args, { annotations, progress }) => {
  if (!annotations) return refusal(NO_ENGINE);
  const given: unknown[] = Array.isArray(args.annotations) ? args.annotations : [];
  if (given.length === 0) return refusal('No annotations supplied');
  if (given.length > ANNOTATIONS_PER_CALL_MAX) {
    return refusal(
      `Too many annotations in one call (${given.length}); max ${ANNOTATIONS_PER_CALL_MAX}. Mark fewer places, or split across calls.`,
    );
  }

  const specs = given.map(clampAnnotationSpec);
  progress('resolve', specs.map(({ target, label }) => textOf(target || label)).find(Boolean));
  const options = { persist: args.persist !== false, flyTo: Boolean(args.flyTo), keepCamera: args.keepCamera === true };
  const { drawn, failed, results, capped = false } = await annotations.annotate(specs, options);

  const pending = results.find((item) => item.ok && item.outlinePending);
  if (pending) progress('outline', textOf(pending.label || specs[results.indexOf(pending)]?.target));
  const failedLabels = results.flatMap((item) => {
    if (item.ok) return [];
    return item.failedTargets?.length ? item.failedTargets : item.target || item.label || 'an unnamed place';
  });
  return {
    ok: drawn > 0,
    drawn,
    failed,
    partial: drawn > 0 && failed > 0,
    ...(failed > 0 && { failedLabels }),
    routeFallback: results.some((item) => item.ok && item.fallback),
    capped,
    ...(pending && { outlinePending: true }),
    items: results,
    error: failed > 0 ? 'Could not place one or more annotations' : null,
  };
};

export const handleClearAnnotations: ToolHandler = (_args, { annotations }) => {
  if (!annotations) return refusal(NO_ENGINE);
  annotations.clear();
  return { ok: true };
};

/** What is not a record becomes an empty one, which the board reports as failed. */
function clampAnnotationSpec(given: unknown): Record<string, unknown> {
  const spec = cutTexts(given);
  if (Array.isArray(spec.points)) spec.points = spec.points.slice(0, ANNOTATION_POINTS_MAX).map(cutTexts);
  return spec;
}

function cutTexts(given: unknown): Record<string, unknown> {
  const copy = isRecord(given) ? { ...given } : {};
  for (const [field, max] of TEXT_LIMITS) {
    if (typeof copy[field] === 'string') copy[field] = copy[field].trim().slice(0, max);
  }
  return copy;
}
