// What happened with the printers, as a text that a user can paste to support.
import { reportOf } from '#lib/attempt.ts';
import { copyText } from '#platform/share.ts';
import { getPrinterDiagEvents, getPrinterDiagSnapshot } from '#services/printing/diagnostics.ts';
import { collectSupportEnvironment, formatSupportEnvironmentLines } from './environment.ts';

const NO_EVENTS = ['No printer setup events recorded yet.', 'Open Printer Setup, try connecting, then copy again.'];

/**
 * The text is complete even with no events: the hint on how to record some takes the place of the
 * list.
 */
export async function formatPrinterDiagForSupport(): Promise<string> {
  const environment = formatSupportEnvironmentLines(await collectSupportEnvironment());
  // Read after the environment has been awaited, so events recorded in the meantime are included.
  const { sessionId, generatedAt, events } = getPrinterDiagSnapshot();
  const lines = events.map(({ at, level, code, message, detail }) => {
    // A detail of port 9100 and tries 2 ends the line with " | port=9100, tries=2"; no detail adds
    // nothing.
    const fields = Object.entries(detail ?? {}).map(([name, value]) => `${name}=${value}`);
    return `[${at}] ${level.toUpperCase()} ${code}: ${message}${fields.length > 0 ? ` | ${fields.join(', ')}` : ''}`;
  });
  const recent = [`Recent events (${events.length}):`, ...lines, '', '— Paste this message to Tavo support —'];
  const head = ['Tavo POS — Printer details for support', `Session: ${sessionId}`, `Time: ${generatedAt}`];
  return [...head, '', ...environment, '', ...(events.length > 0 ? recent : NO_EVENTS)].join('\n');
}

export async function copyPrinterDiagForSupport(): Promise<{ ok: boolean; empty: boolean; error?: string }> {
  // Tells the caller whether there was anything to report; it doesn't stop the copying.
  const empty = getPrinterDiagEvents().length === 0;
  try {
    // Passes the promise instead of awaiting the text, since browsers may tie clipboard access to
    // a recent user gesture.
    await copyText(formatPrinterDiagForSupport());
    return { ok: true, empty };
  } catch (error) {
    return { ok: false, empty, error: reportOf(error) };
  }
}
