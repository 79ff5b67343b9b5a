/**
 * What a stand-in says to a provider key: "simulated" is right, "unreachable" cuts the line, anything else is wrong.
 * Null lets the caller in.
 */
export function refuseKey(key: string | null, refusal: { status: number; body: object | string }): Response | null {
  if (key === 'simulated') return null;
  // The redirect can't be followed, so the caller sees a failed connection.
  if (key === 'unreachable') return Response.redirect('http://unreachable.invalid/', 307);
  const { status, body } = refusal;
  return typeof body === 'string' ? new Response(body, { status }) : Response.json(body, { status });
}
