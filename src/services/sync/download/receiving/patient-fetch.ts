// For answers that may take many minutes on a weak line: the request ends on silence, never on its total time.
import { StorageError } from '#db/storage-trouble.ts';
import { isAbortError, throwIfAborted } from '#lib/abort.ts';
import { MissingWorkerError } from '#lib/worker-failure.ts';
import { API_BASE_URL, atKnownCloud } from '#platform/api-base-url.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { httpExchanged } from '#services/cloud/signals.ts';
import { apiFetch, failureBelowHttp } from '#services/cloud/transport.ts';
import { type Receive, type ReceivedJson, type ReceiveOptions, receiveWith } from './receive-json.ts';

export interface PatientOptions extends Omit<ReceiveOptions, 'restUrl'> {
  /** Where the rest can be had after the line broke. */
  restPath?: string;
  /** Where the answer is received and read, if not here. */
  receive?: Receive;
}

export async function fetchPatiently(
  path: string,
  headers: Record<string, string>,
  { signal, onBytes, onRetry, restPath, receive = receiveWith(apiFetch) }: PatientOptions,
): Promise<ReceivedJson> {
  let received = 0;
  const count = (bytes: number) => {
    received = bytes;
    onBytes?.(bytes);
  };
  try {
    const restUrl = restPath && (await atKnownCloud(API_BASE_URL + restPath));
    const options = { signal, restUrl, onRetry, onBytes: count };
    const answer = await receive(await atKnownCloud(API_BASE_URL + path), headers, options);
    received = answer.received;
    return answer;
  } catch (error) {
    throwIfAborted(signal);
    if (error instanceof MissingWorkerError) throw new ApiError(error.message);
    if (error instanceof StorageError) throw error;
    throw await failureBelowHttp(error, { method: 'GET', path }, isAbortError(error));
  } finally {
    httpExchanged.emit({ path, sent: 0, received });
  }
}
