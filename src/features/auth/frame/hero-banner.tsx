/*
 * Renders three styled light layers with a canvas on top, hidden from assistive technology. The
 * code that paints the canvas is imported only after a frame has passed, then kept in state. Once
 * it has arrived and the box has a size, an effect starts the animation, and a change of size or
 * motion preference stops that run and starts another.
 */
import { useEffect, useRef, useState } from 'react';
import { afterFrame } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { cx, useBoxSize, usePrefersReducedMotion } from '#ui/index.ts';
import styles from './hero-banner.module.css';

const loadParticles = () => attempt('[Auth] No specks float in the banner', () => import('./particles.ts'));

type Particles = Awaited<ReturnType<typeof loadParticles>>;

/** Slow light and floating specks. Decorative only, and still when reduced motion is preferred. */
export function LoginHeroBanner({ compact, fill }: { compact?: boolean; fill?: boolean }) {
  const [box, { width, height }] = useBoxSize();
  const canvas = useRef<HTMLCanvasElement>(null);
  const still = usePrefersReducedMotion();
  const [particles, setParticles] = useState<Particles>();

  // Whoever wants to sign in doesn't wait for them.
  useEffect(() => {
    let isShown = true;
    afterFrame(async () => {
      // Checked before the import, so a banner already gone loads nothing, and again after it,
      // because the component may unmount during the wait.
      const loaded = isShown ? await loadParticles() : undefined;
      if (isShown) setParticles(loaded);
    });
    return () => {
      isShown = false;
    };
  }, []);

  useEffect(() => {
    // Zero is the size of a box that is unmeasured or collapsed. The effect runs again when the
    // size changes.
    if (!canvas.current || width < 1 || height < 1) return;
    return particles?.floatParticles(canvas.current, { width, height }, still);
  }, [particles, width, height, still]);

  return (
    <div ref={box} aria-hidden className={cx(styles.hero, compact && styles.compact, fill && styles.fill)}>
      <i className={styles.primary} />
      <i className={styles.deep} />
      <i className={styles.accent} />
      <canvas ref={canvas} />
    </div>
  );
}
