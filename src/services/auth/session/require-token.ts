import { secureStorage } from '#platform/secure-storage.ts';
import { ApiError } from '#services/cloud/api-error.ts';

/** The server session's token. Fails before any request is made when there is none. */
export async function requireToken(message = 'Not authenticated', status?: number): Promise<string> {
  const token = await secureStorage.getAuthToken();
  if (!token) throw new ApiError(message, status);
  return token;
}
