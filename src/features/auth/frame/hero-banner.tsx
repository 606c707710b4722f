import { useEffect, useRef } from 'react';
import { cx, useBoxSize, usePrefersReducedMotion } from '#ui/index.ts';
import styles from './hero-banner.module.css';
import { floatParticles } from './particles.ts';

/** Slow light and floating specks. Decorative only, and still when reduced motion is preferred. */
export function LoginHeroBanner({ compact, fill }: { compact?: boolean; fill?: boolean }) {
  const [box, { width, height }] = useBoxSize();
  const canvas = useRef<HTMLCanvasElement>(null);
  const still = usePrefersReducedMotion();

  useEffect(() => {
    if (canvas.current && width >= 1 && height >= 1) return floatParticles(canvas.current, { width, height }, still);
  }, [width, height, still]);

  return (
    <div ref={box} aria-hidden className={cx(styles.hero, compact && styles.compact, fill && styles.fill)}>
      <i className={styles.primary} />
      <i className={styles.deep} />
      <i className={styles.accent} />
      <canvas ref={canvas} />
    </div>
  );
}
