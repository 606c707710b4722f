/*
 * Renders each component found in ./sections on one page, below links that switch theme and text
 * size. The query string holds the settings: theme, text and only are read once on load, and each
 * link loads the page again with one of them changed. Theme and text size are applied before the
 * first render, so the sections are drawn with them from the start.
 */
import '../theme/base.css';
import { type ComponentType, StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { getTextSizePresetMeta, TEXT_SIZE_PRESETS } from '#lib/text-size.ts';
import { followHistory } from '#platform/navigation.ts';
import { Text } from '../controls/text.tsx';
import { ActionSheetProvider } from '../overlays/action-sheet.tsx';
import { GlobalToast } from '../overlays/toast.tsx';
import { applyTextSize } from '../theme/text-size.ts';
import { followTheme, useThemeStore } from '../theme/theme-store.ts';
import styles from './gallery.module.css';

const asked = new URLSearchParams(location.search);
// Under a key of its own, so that looking at the kit leaves the app's theme alone.
useThemeStore.persist.setOptions({ name: 'kit-theme' });
// Has to follow the change of key, because setting state also writes it to storage under the
// current name. Anything but dark gives light.
useThemeStore.setState({ mode: asked.get('theme') === 'dark' ? 'dark' : 'light' });
followTheme();
applyTextSize(getTextSizePresetMeta(asked.get('text')).id);

const only = asked.get('only');
/**
 * With ?only=forms just ./sections/forms.tsx passes. A missing or empty value keeps all sections,
 * and a name that matches no file leaves none.
 */
const sections = Object.entries(
  import.meta.glob<ComponentType>('./sections/*.tsx', { eager: true, import: 'default' }),
).filter(([file]) => !only || file === `./sections/${only}.tsx`);

/**
 * The new pair is spread last and so replaces the old one: from ?theme=dark&only=lists, the Light
 * link leads to ?theme=light&only=lists.
 */
const linkWith = (name: string, value: string) =>
  `?${new URLSearchParams({ ...Object.fromEntries(asked), [name]: value })}`;

function Gallery() {
  return (
    <main className={styles.page}>
      <div className={styles.head}>
        <Text as="h1" variant="xl" weight="bold">
          Kit
        </Text>
        <a href={linkWith('theme', 'light')}>Light</a>
        <a href={linkWith('theme', 'dark')}>Dark</a>
        {TEXT_SIZE_PRESETS.map(({ id, label }) => (
          <a key={id} href={linkWith('text', id)}>
            {label}
          </a>
        ))}
      </div>
      {sections.map(([file, Section]) => (
        <Section key={file} />
      ))}
      <ActionSheetProvider />
      <GlobalToast />
    </main>
  );
}

followHistory();

createRoot(document.getElementById('root') as HTMLElement).render(
  <StrictMode>
    <Gallery />
  </StrictMode>,
);
