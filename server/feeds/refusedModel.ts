import { HttpError } from '../http/httpError.ts';
import { UpstreamError } from '../upstream/upstreamError.ts';

/** OpenAI retires every model after a while, and then refuses whatever names it. Other errors stay as they are. */
export function explainRefusedModel(error: unknown, model: string, setting: string): unknown {
  if (!(error instanceof UpstreamError) || (error.status !== 400 && error.status !== 404)) return error;
  const message = `OpenAI refuses the model "${model}". It may be retired: name another one in ${setting}.`;
  return new HttpError(502, message, { cause: error });
}
