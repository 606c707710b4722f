/*
 * Draws the wordmark, a swatch for each listed colour, and text in the sizes, weights and tones of
 * the kit. It holds no state; the swatches read CSS variables, so they follow the theme.
 */
import { TavoWordmark, Text } from '../../index.ts';
import styles from '../gallery.module.css';
import { Line, Specimen } from '../specimen.tsx';

/**
 * Each name is both the label and the CSS variable: wash paints with var(--wash). A name without
 * such a variable would leave its swatch unpainted.
 */
const COLOURS = [
  'background',
  'surface',
  'primary',
  'primary-soft',
  'neutral-strong',
  'neutral',
  'wash',
  'success',
  'warning',
  'danger',
];
/**
 * Kept as literals, because tone takes named values and not any string.
 */
const INKS = ['primary', 'success', 'warning', 'danger', 'muted'] as const;

export default function Basics() {
  return (
    <Specimen title="Colour and type" about="One accent. Four sizes do almost everything.">
      <Line>
        <TavoWordmark />
        <TavoWordmark variant="icon" />
      </Line>
      <Line>
        {COLOURS.map((name) => (
          <Text key={name} variant="xs" tone="muted" className={styles.swatch}>
            <i style={{ background: `var(--${name})` }} />
            {name}
          </Text>
        ))}
      </Line>
      <Line>
        <Text variant="xl" weight="bold">
          Page title
        </Text>
        <Text variant="lg" weight="bold">
          Panel title
        </Text>
        <Text weight="semiBold">Row title</Text>
        {INKS.map((tone) => (
          <Text key={tone} variant="sm" weight="semiBold" tone={tone}>
            {tone}
          </Text>
        ))}
      </Line>
    </Specimen>
  );
}
