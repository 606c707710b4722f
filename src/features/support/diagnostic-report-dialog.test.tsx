// @vitest-environment happy-dom
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { submitDiagnosticReport } from '#services/support/diagnostic-reports.ts';
import { DiagnosticReportDialog } from './diagnostic-report-dialog.tsx';

// The other exports stay real and only the list is replaced, so the dialog has exactly one outlet
// to offer.
vi.mock('#services/merchant/outlets.ts', async (original) => ({
  ...(await original<object>()),
  listUserOutlets: async () => [{ id: 'osu', name: 'Osu', merchantId: 'm1' }],
}));
// This replaces the module whole, so the length limit that the dialog imports must be given too.
// `sent: false` leads to the title "Report saved", which the test waits for.
vi.mock('#services/support/diagnostic-reports.ts', () => ({
  MAX_NOTE_LENGTH: 1000,
  submitDiagnosticReport: vi.fn(async () => ({ sent: false, ticket: null })),
}));

test('a report is about the outlet that the dialog shows, also when nobody picked it', async () => {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<DiagnosticReportDialog onClose={() => {}} />);
  onTestFinished(() => root.unmount());
  // With no store selected, a press before the list arrives would find no single outlet and send
  // no id.
  await expect.poll(() => document.body.textContent).toContain('Osu');
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Send report')!.click();
  await expect.poll(() => document.body.textContent).toContain('Report saved');
  expect(submitDiagnosticReport).toHaveBeenCalledWith({ storeId: 'osu', note: '' });
});
