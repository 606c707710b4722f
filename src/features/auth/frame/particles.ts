/*
 * Paints 65 drifting specks on a canvas and hands back a function that ends the animation. One
 * closure holds the specks, the last pointer position and the pending frame; each frame clears the
 * canvas, then moves and draws every speck in turn. Specks are mutated in place, and one that
 * leaves the area is refilled with new random values, so the array never grows or shrinks.
 * Positions are in CSS pixels throughout, with the pen scaled once for the device.
 */
import { clamp } from '#lib/values.ts';

interface Size {
  width: number;
  height: number;
}

interface Point {
  x: number;
  y: number;
}

type Pen = CanvasRenderingContext2D;

const COUNT = 65;
const REPULSION_RADIUS = 140;
const MARGIN = 30;
const TURN = 2 * Math.PI;
/**
 * Bare channel values, so that one entry fits both `rgb(c)` and, for the orb's gradient, `rgb(c /
 * 0.8)`.
 */
const COLOURS = ['255 255 255', '147 197 253', '56 189 248', '165 180 252', '96 165 250'];

function disc(pen: Pen, radius: number): void {
  pen.arc(0, 0, radius, 0, TURN);
  pen.fill();
}

const SHAPES = {
  circle: disc,
  orb(pen, radius, colour) {
    const shade = pen.createRadialGradient(0, 0, 0, 0, 0, radius);
    shade.addColorStop(0, `rgb(${colour} / 0.8)`);
    shade.addColorStop(1, `rgb(${colour} / 0)`);
    pen.fillStyle = shade;
    disc(pen, radius);
  },
  diamond(pen, radius) {
    // Turned by an eighth, the square has its corners 1.3 radii from the centre: radius 4 gives a
    // side of about 7.35 and corners at 5.2.
    const side = 1.3 * radius * Math.SQRT2;
    pen.rotate(TURN / 8);
    pen.fillRect(-side / 2, -side / 2, side, side);
  },
  ring(pen, radius) {
    pen.arc(0, 0, radius, 0, TURN);
    pen.stroke();
  },
  square: (pen, radius) => pen.fillRect(-0.75 * radius, -0.75 * radius, 1.5 * radius, 1.5 * radius),
  sparkle(pen, radius) {
    // Both bars go into one path and are filled once. Two separate fills would paint the
    // translucent centre twice and leave it brighter.
    pen.rect(-1.8 * radius, -0.75, 3.6 * radius, 1.5);
    pen.rect(-0.75, -1.8 * radius, 1.5, 3.6 * radius);
    pen.fill();
  },
} satisfies Record<string, (pen: Pen, radius: number, colour: string) => void>;

const between = (least: number, most: number) => least + Math.random() * (most - least);
const oneOf = <T>(list: T[]) => list[Math.floor(between(0, list.length))] as T;

/**
 * The caller picks `y`, since the first specks are spread over the full height while later ones
 * start below the bottom edge. Orbs are larger and mostly fainter than the other shapes.
 */
function createParticle({ width }: Size, y: number) {
  const shape = oneOf(Object.values(SHAPES));
  const isOrb = shape === SHAPES.orb;
  return {
    x: between(0, width),
    y,
    shape,
    colour: oneOf(COLOURS),
    radius: isOrb ? between(6, 16) : between(2, 5.5),
    opacity: isOrb ? between(0.06, 0.24) : between(0.12, 0.37),
    rotation: between(0, TURN),
    spin: between(-0.001, 0.001),
    rise: between(0.04, 0.16),
    drift: between(-0.03, 0.03),
    sway: between(0, TURN),
    swaySpeed: between(0.001, 0.004),
  };
}

type Particle = ReturnType<typeof createParticle>;

function repel(particle: Particle, pointer: Point): void {
  const [dx, dy] = [particle.x - pointer.x, particle.y - pointer.y];
  const distance = Math.hypot(dx, dy);
  // At distance zero there is no direction to push in, and dividing by it would turn the position
  // into NaN for good.
  if (distance === 0 || distance >= REPULSION_RADIUS) return;
  // Fades with distance: 70 pixels away the push is 0.4 × (1 − 0.5) = 0.2 pixels a frame, and at
  // 140 it is nothing.
  const push = 0.4 * (1 - distance / REPULSION_RADIUS);
  particle.x += (dx / distance) * push;
  particle.y += (dy / distance) * push;
}

function move(particle: Particle, size: Size, pointer: Point | null): void {
  particle.sway += particle.swaySpeed;
  particle.x += particle.drift + 0.15 * Math.sin(particle.sway);
  particle.y -= particle.rise;
  particle.rotation += particle.spin;
  if (pointer) repel(particle, pointer);
  // The bottom edge is not tested, because specks rise and new ones start up to 20 pixels below
  // it. The margin lets a shape slide out of view before it is replaced.
  if (particle.y < -MARGIN || particle.x < -MARGIN || particle.x > size.width + MARGIN) {
    Object.assign(particle, createParticle(size, size.height + between(0, 20)));
  }
}

function draw(pen: Pen, { x, y, rotation, opacity, sway, colour, radius, shape }: Particle): void {
  pen.save();
  pen.translate(x, y);
  pen.rotate(rotation);
  // The swing may take a faint orb from 0.06 down to 0.02, which is lifted to 0.05 so that it
  // doesn't vanish.
  pen.globalAlpha = clamp(opacity + 0.04 * Math.sin(1.5 * sway), 0.05, 0.5);
  pen.fillStyle = `rgb(${colour})`;
  pen.strokeStyle = pen.fillStyle;
  pen.beginPath();
  shape(pen, radius, colour);
  pen.restore();
}

/** Returns the function that stops it. `still` draws one frame only. */
export function floatParticles(canvas: HTMLCanvasElement, size: Size, still: boolean): () => void {
  // Assigning the width also resets the pen's transform and styles, so the scaling below must come
  // after it and doesn't pile up when the same canvas is started again.
  canvas.width = size.width * devicePixelRatio;
  canvas.height = size.height * devicePixelRatio;
  const pen = canvas.getContext('2d');
  if (!pen) return () => {};
  pen.scale(devicePixelRatio, devicePixelRatio);
  pen.lineWidth = 1.5;

  const particles = Array.from({ length: COUNT }, () => createParticle(size, between(0, size.height)));
  let pointer: Point | null = null;
  let frame = 0;

  const paint = () => {
    pen.clearRect(0, 0, size.width, size.height);
    for (const particle of particles) {
      move(particle, size, pointer);
      draw(pen, particle);
    }
    if (!still) frame = requestAnimationFrame(paint);
  };
  const follow = (event: PointerEvent) => {
    const { left, top } = canvas.getBoundingClientRect();
    const [x, y] = [event.clientX - left, event.clientY - top];
    // A `pointerleave` clears the pointer whatever its coordinates are, or the specks would go on
    // fleeing from a cursor that has left.
    const inside = event.type === 'pointermove' && x >= 0 && y >= 0 && x <= size.width && y <= size.height;
    pointer = inside ? { x, y } : null;
  };

  const listeners = new AbortController();
  for (const type of ['pointermove', 'pointerleave'] as const) {
    document.documentElement.addEventListener(type, follow, { signal: listeners.signal });
  }
  paint();
  return () => {
    cancelAnimationFrame(frame);
    listeners.abort();
  };
}
