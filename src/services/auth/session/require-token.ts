import { secureStorage } from '#platform/secure-storage.ts';
import { ApiError } from '#services/cloud/api-error.ts';

/** Fails before any request when there is no server session. The API client sends the token itself. */
export async function requireToken(message = 'Not authenticated', status?: number): Promise<void> {
  if (!(await secureStorage.getAuthToken())) throw new ApiError(message, status);
}
