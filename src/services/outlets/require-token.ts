import { secureStorage } from '#platform/secure-storage.ts';
import { ApiError } from '#services/cloud/api-error.ts';

/** Fails before any request is made when nobody is signed in to the cloud. */
export async function requireAuthToken(): Promise<string> {
  const token = await secureStorage.getAuthToken();
  if (!token) throw new ApiError('Not authenticated');
  return token;
}
