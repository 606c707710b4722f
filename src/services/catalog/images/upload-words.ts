// What to tell somebody about a photo that has not gone up.
import type { ImageUploadItem } from './upload-items.ts';

type Failure = Pick<ImageUploadItem, 'error' | 'errorCode' | 'errorStatusCode'>;

/**
 * Chromium says "failed to fetch", React Native "network request failed" and Safari "load failed"
 * when a request gets no response.
 */
const NO_LINE = /failed to fetch|network request failed|network error|request timed out|load failed/i;

const needsSignIn = ({ errorStatusCode: status, errorCode }: Failure) =>
  status === 401 || status === 403 || errorCode === 'AUTH_REQUIRED';

const isServiceDown = ({ errorStatusCode, errorCode }: Failure) =>
  errorStatusCode === 503 || errorCode === 'IMAGEKIT_AUTH_FAILED';

/**
 * The cases run from the narrowest to the widest and the first match wins, so their order decides
 * the wording. With no error text the default is emptied by the replace, matches nothing and ends
 * in the last sentence.
 */
export function describeUploadFailure(failure: Failure): { title: string; message: string } {
  const { error = 'Upload failed', errorStatusCode: status } = failure;
  const saved = (title: string, but: string) => ({ title, message: `The photo was saved on this device, but ${but}` });
  // Not the "upload failed" that merely ends in the same words.
  if (!status && NO_LINE.test(error.replace(/upload failed/i, ''))) {
    return saved(
      'Saved for Retry',
      'the app could not reach the upload service. Retry it from the photo tile after the connection stabilizes.',
    );
  }
  // A status rules out the connection case above, whatever the error text says.
  if (needsSignIn(failure)) {
    return saved(
      'Sign In Required',
      'your session cannot upload right now. Sign in again, then retry from the photo tile.',
    );
  }
  // Has to come before the general 5xx case, which would otherwise take a 503 as well.
  if (isServiceDown(failure)) {
    return saved(
      'Upload Service Unavailable',
      'the upload service is unavailable right now. Retry it from the photo tile in a moment.',
    );
  }
  if (status && status >= 500) {
    return saved(
      'Server Problem',
      'the server could not finish the upload right now. Retry it from the photo tile shortly.',
    );
  }
  // The sentence brings its own full stop, so "File too large." becomes "did not complete: File
  // too large. Retry it".
  const reason = error.replace(/\.$/, '');
  return saved('Saved for Retry', `the upload did not complete: ${reason}. Retry it from the photo tile on this page.`);
}

/**
 * The badge follows the status and codes, while the detail prefers the stored error. An empty
 * error counts as none and gives way to the hint.
 */
export function describeQueuedUpload(upload: Failure & Pick<ImageUploadItem, 'status' | 'retryCount'>) {
  const stuck = (badge: string, detail: string) => ({ badge, detail: upload.error || detail });
  if (upload.status === 'uploading') return { badge: 'Uploading', detail: 'Retry in progress now.' };
  if (upload.status === 'failed') {
    if (needsSignIn(upload)) return stuck('Sign In Needed', 'Sign in again, then retry this upload.');
    if (isServiceDown(upload)) return stuck('Service Unavailable', 'The upload service is unavailable right now.');
    return stuck('Retry Needed', 'This upload needs your retry.');
  }
  // Here the upload is neither running nor failed, so the retry count alone tells a waiting retry
  // from a first attempt.
  if (upload.retryCount > 0) return stuck('Waiting To Retry', 'The app will retry this upload when possible.');
  return { badge: 'Saved Locally', detail: 'The photo is stored on this device until upload completes.' };
}
