// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { uploadChequePhoto } from '#services/customers/cheques/photo.ts';
import { useChequePhotoUpload } from './use-cheque-photo-upload.ts';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
vi.mock('#services/customers/cheques/photo.ts');

const onUploaded = vi.fn();

function Cheque({ photo }: { photo: string }) {
  useChequePhotoUpload(photo, onUploaded);
  return null;
}

test('a slow upload never puts back a photo that was replaced', async () => {
  const finish: (() => void)[] = [];
  // Each upload hangs until the test calls its entry in `finish`, so the test sets the order of
  // the answers.
  vi.mocked(uploadChequePhoto).mockImplementation(
    (uri) => new Promise((done) => finish.push(() => done(`cdn ${uri}`))),
  );
  const root = createRoot(document.createElement('div'));
  for (const photo of ['data:blurred', 'data:sharp']) await act(async () => root.render(<Cheque photo={photo} />));
  // The replacement answers first and the blurred photo last. By then the effect of the first
  // photo has been cleaned up, so its late answer must not reach `onUploaded`.
  for (const answer of finish.reverse()) await act(async () => answer());
  expect(onUploaded.mock.calls).toEqual([['cdn data:sharp']]);
});
