// Every sale and return of a period as the server has it, with tax, discount and tender. The lists on a device stop at the newest.
import { localDateString } from '#lib/dates.ts';
import { API_BASE_URL } from '#platform/api-base-url.ts';
import { downloadTextFileInBrowser } from '#platform/download.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { withQuery } from '#services/cloud/api-request.ts';
import { apiFetch } from '#services/cloud/transport.ts';

export const salesExportService = {
  /** Bypasses the API client: the reply is not JSON, and a year of sales may outlast its time-out. */
  async downloadSalesCsv(
    storeId: string,
    startDate?: Date,
    endDate?: Date,
  ): Promise<{ kind: 'browser'; fileName: string }> {
    const token = await secureStorage.getAuthToken();
    if (!token) throw new ApiError('You must be signed in to export sales.', 401);
    const path = withQuery('/analytics/export/sales', {
      store_id: storeId,
      start_date: startDate && localDateString(startDate),
      end_date: endDate && localDateString(endDate),
    });
    const response = await apiFetch(API_BASE_URL + path, {
      method: 'GET',
      headers: { Authorization: `Bearer ${token}`, Accept: 'text/csv' },
    });
    if (!response.ok) throw new ApiError('The server could not generate the sales export.', response.status);
    const now = new Date();
    const fileName = `sales_export_${now.toISOString().slice(0, 10)}_${now.getTime()}.csv`;
    downloadTextFileInBrowser(fileName, await response.text());
    return { kind: 'browser', fileName };
  },
};
