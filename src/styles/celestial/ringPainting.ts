/** Sun and moon are painted to the right of the origin, which is the ring's centre. Their canvases are then turned. */

const ARC_HALF_ANGLE_RAD = 0.82;
const ARC_SEGMENTS = 18;

export function paintSun(ctx: CanvasRenderingContext2D, ringRadius: number, innerRadius: number): void {
  ctx.save();
  // The glare keeps off the globe.
  ctx.beginPath();
  ctx.arc(0, 0, ringRadius + 3, 0, 2 * Math.PI);
  ctx.arc(0, 0, innerRadius, 0, 2 * Math.PI);
  ctx.clip('evenodd');
  ctx.globalCompositeOperation = 'screen';
  const glare = ctx.createRadialGradient(ringRadius, 0, 4, ringRadius, 0, 0.94 * ringRadius);
  glare.addColorStop(0, 'rgba(255, 222, 126, 0.17)');
  glare.addColorStop(0.22, 'rgba(255, 229, 157, 0.085)');
  glare.addColorStop(0.58, 'rgba(255, 235, 188, 0.027)');
  glare.addColorStop(1, 'rgba(255, 242, 214, 0)');
  ctx.fillStyle = glare;
  ctx.fillRect(-ringRadius - 4, -ringRadius - 4, 2 * (ringRadius + 4), 2 * (ringRadius + 4));

  ctx.lineCap = 'round';
  ctx.shadowColor = 'rgba(255, 232, 171, 0.11)';
  ctx.shadowBlur = 18;
  for (let ray = -2; ray <= 2; ray += 1) {
    const angle = Math.PI + 0.043 * ray;
    const length = Math.max(1, ringRadius - innerRadius) * (0.7 + (2 - Math.abs(ray)) * 0.07);
    const endX = ringRadius + Math.cos(angle) * length;
    const endY = Math.sin(angle) * length;
    const light = ctx.createLinearGradient(ringRadius, 0, endX, endY);
    light.addColorStop(0, `rgba(255, 230, 166, ${0.075 - 0.011 * Math.abs(ray)})`);
    light.addColorStop(1, 'rgba(255, 226, 156, 0)');
    ctx.strokeStyle = light;
    ctx.lineWidth = ray === 0 ? 1.8 : 0.9;
    ctx.beginPath();
    ctx.moveTo(ringRadius, 0);
    ctx.lineTo(endX, endY);
    ctx.stroke();
  }
  ctx.restore();
  paintArc(ctx, ringRadius, '222, 190, 89', 0.56);
}

export function paintMoon(ctx: CanvasRenderingContext2D, ringRadius: number): void {
  const radius = 0.22 * ringRadius;
  const glow = ctx.createRadialGradient(ringRadius, 0, 0, ringRadius, 0, radius);
  glow.addColorStop(0, 'rgba(63, 214, 255, 0.16)');
  glow.addColorStop(0.42, 'rgba(63, 214, 255, 0.055)');
  glow.addColorStop(1, 'rgba(63, 214, 255, 0)');
  ctx.fillStyle = glow;
  ctx.beginPath();
  ctx.arc(ringRadius, 0, radius, 0, 2 * Math.PI);
  ctx.fill();
  paintArc(ctx, ringRadius, '48, 201, 229', 0.42);
}

/** A stretch of the ring that is brightest and widest in its middle. */
function paintArc(ctx: CanvasRenderingContext2D, radius: number, rgb: string, strength: number): void {
  const angleAt = (segment: number) => ARC_HALF_ANGLE_RAD * ((2 * segment) / ARC_SEGMENTS - 1);
  ctx.lineCap = 'round';
  ctx.shadowColor = `rgba(${rgb}, ${0.5 * strength})`;
  ctx.shadowBlur = 9;
  for (let segment = 0; segment < ARC_SEGMENTS; segment += 1) {
    const middle = Math.sin((Math.PI * (segment + 0.5)) / ARC_SEGMENTS);
    ctx.strokeStyle = `rgba(${rgb}, ${strength * middle * middle})`;
    ctx.lineWidth = 0.7 + 1.25 * middle;
    ctx.beginPath();
    ctx.arc(0, 0, radius, angleAt(segment), angleAt(segment + 1));
    ctx.stroke();
  }
}
