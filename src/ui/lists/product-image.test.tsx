// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { KEPT_PHOTO_PREFIX } from '#platform/images/image-paths.ts';
import { imageHooks } from './hooks.ts';
import { ProductImage } from './product-image.tsx';

// React expects this flag wherever `act` is used, and warns without it.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

test("a photo that waits for its upload is shown from the device, and once it is gone the cloud's", async () => {
  imageHooks.hang({ keptPhotoUrl: async (reference) => (reference.endsWith('kept') ? 'data:photo' : null) });
  const host = document.createElement('div');
  const root = createRoot(host);
  const shown = [];
  // Both names go through one root, so the second pass also covers a change of path in a mounted
  // component.
  for (const name of ['kept', 'gone']) {
    // The async `act` waits for the effect's read and the render after it; `src` is looked up only
    // then.
    await act(async () =>
      root.render(<ProductImage localPath={KEPT_PHOTO_PREFIX + name} imageUrl="https://cdn/old" />),
    );
    shown.push(host.querySelector('img')?.getAttribute('src'));
  }
  expect(shown).toEqual(['data:photo', 'https://cdn/old']);
});
