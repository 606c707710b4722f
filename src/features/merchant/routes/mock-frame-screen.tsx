/*
 * Frames the static HTML page that the id names at the site's root, and uses the same id as
 * heading and frame title. Both controls in the header lead to the archive.
 */
import { router } from '#features/shell/navigation.tsx';
import { Pressable } from '#ui/index.ts';
import styles from './mock-frame-screen.module.css';

/**
 * Replaces the entry instead of adding one, so Back from the archive does not reopen the frame.
 */
const leave = () => router.replace('/merchant/archive');

/** A design page, shown in a frame with a way back. */
export function ProductHtmlMockScreen({ id }: { id: string }) {
  return (
    <div className={styles.screen}>
      <header className={styles.bar}>
        <Pressable className={styles.exit} aria-label="Exit demo" onPress={leave}>
          Exit
        </Pressable>
        <h1>{id}</h1>
        <Pressable onPress={leave}>Legacy screens</Pressable>
      </header>
      <iframe className={styles.frame} title={id} src={`/${id}.html`} />
    </div>
  );
}
