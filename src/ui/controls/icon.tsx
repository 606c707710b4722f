import { type CSSProperties, useSyncExternalStore } from 'react';
import { singleFlight } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { createSignal } from '#lib/signal.ts';
import { cx } from '../cx.ts';
import styles from './icon.module.css';
import * as ionicons from './icon-drawings.ts';

type Kebab<Name extends string, Done extends string = ''> = Name extends `${infer Letter}${infer Rest}`
  ? Kebab<Rest, `${Done}${Letter extends Lowercase<Letter> ? Letter : `-${Lowercase<Letter>}`}`>
  : Done;

/** Write names out whole (`'cart-outline'`): the build keeps only those that it finds in the sources. */
export type IconName = Kebab<keyof typeof ionicons | keyof typeof import('./extra-icon-drawings.ts')>;

let drawings: Record<string, string> = ionicons;
let hasAll = false;
const completed = createSignal('[Icon]');

/** Fetches the drawings that the sign-in can do without. An icon that lacks its own asks for them too. */
export const loadAllIcons = singleFlight(() =>
  attempt('[Icon] Could not load the other drawings', async () => {
    if (hasAll) return;
    const others = await Promise.all([import('./later-icon-drawings.ts'), import('./extra-icon-drawings.ts')]);
    drawings = Object.assign({}, drawings, ...others);
    hasAll = true;
    completed.emit();
  }),
);

const markups = new Map<string, { __html: string }>();

function draw(name: string): string | undefined {
  const file = drawings[name.replace(/-(.)/g, (_, letter) => letter.toUpperCase())];
  return file?.slice(file.indexOf('>') + 1, file.lastIndexOf('<'));
}

function markupOf(name: string) {
  const known = markups.get(name);
  if (known) return known;
  const drawing = draw(name);
  if (drawing === undefined && !hasAll) {
    void loadAllIcons();
    return;
  }
  if (drawing === undefined) console.warn(`[Icon] No drawing named ${name}`);
  const markup = { __html: drawing ?? '' };
  markups.set(name, markup);
  return markup;
}

export interface IconProps {
  name: IconName;
  size?: number;
  /** Any CSS colour; the text's own by default. */
  color?: string;
  /** Only for an icon that says something no word beside it says. */
  label?: string;
  /** While something is under way. */
  turning?: boolean;
  className?: string;
  style?: CSSProperties;
}

export function Icon({ name, size, color, label, turning, className, style }: IconProps) {
  const markup = useSyncExternalStore(completed.subscribe, () => markupOf(name));
  return (
    <svg
      viewBox="0 0 512 512"
      data-icon={name}
      role="img"
      aria-label={label}
      aria-hidden={label ? undefined : true}
      className={cx(styles.icon, turning && styles.turning, className)}
      style={{ ...(size && { '--icon': `${size}px` }), ...(color && { color }), ...style } as CSSProperties}
      // Put in later, by a ref, it would have each row that measures itself lay out the page anew.
      // biome-ignore lint/security/noDangerouslySetInnerHtml: the drawings are bundled with the program
      dangerouslySetInnerHTML={markup}
    />
  );
}
