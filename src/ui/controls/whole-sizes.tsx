import { Fragment } from 'react';
import styles from './text.module.css';

/** A figure and what it counts: "100 g", "1.5 L", "30 pcs". */
const SIZE = /(\d[\d.,]*\s\p{L}{1,3}(?![\p{L}\d]))/u;

/** A product's name that never breaks between the "100" and the "g". */
export function WholeSizes({ text }: { text: string }) {
  const parts = text.split(SIZE);
  if (parts.length === 1) return text;
  return parts.map((part, place) =>
    place % 2 === 1 ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: a part is its place in the name
      <span key={place} className={styles.whole}>
        {part}
      </span>
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: as above
      <Fragment key={place}>{part}</Fragment>
    ),
  );
}
