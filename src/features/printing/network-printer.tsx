// The form of a printer that is reached by its address.
import * as v from 'valibot';
import { PAPER_SIZES, type PaperSize } from '#platform/bridge/paper.ts';
import type { Printer } from '#services/printing/types.ts';
import { type Form, Segmented, TextField } from '#ui/index.ts';
import { PAPER_OPTIONS } from './printer-parts.tsx';

const BAD_ADDRESS = 'Enter the address as the printer shows it, such as 192.168.1.100';
const BAD_PORT = 'Enter a port from 1 to 65535. Most printers use 9100.';

// Printers pad their address with zeros, which a computer would read as octal.
const withoutPadding = (address: string) => (/^[\d.]+$/.test(address) ? address.replace(/\b0+(?=\d)/g, '') : address);

export const NetworkPrinter = v.object({
  name: v.pipe(v.string(), v.trim()),
  address: v.pipe(
    v.string(),
    v.trim(),
    v.transform(withoutPadding),
    v.check((address) => v.IPV4_REGEX.test(address) || /^[a-z][a-z\d.-]*$/i.test(address), BAD_ADDRESS),
  ),
  port: v.pipe(
    v.string(),
    v.transform(Number),
    v.check((port) => Number.isInteger(port) && port >= 1 && port <= 65535, BAD_PORT),
  ),
  paperSize: v.picklist(PAPER_SIZES),
});

/**
 * The port is text here because it is edited in a text field; NetworkPrinter turns it back into a
 * number. A new printer starts with port 9100 and 80mm paper.
 */
export const networkPrinterForm = (known?: Printer) => ({
  name: known?.name ?? '',
  address: known?.address ?? '',
  port: String(known?.port ?? 9100),
  paperSize: known?.paperSize ?? ('80mm' as PaperSize),
});

interface NetworkPrinterFieldsProps {
  /**
   * The type follows networkPrinterForm, so a field added there reaches this form as well.
   */
  form: Form<ReturnType<typeof networkPrinterForm>>;
  /** It has its name and its paper, which are changed in its settings. */
  isKnown?: boolean;
}

/**
 * For a known printer only the address and port can be edited. Its name and paper stay in the
 * form's values, though no field shows them.
 */
export const NetworkPrinterFields = ({ form, isKnown = false }: NetworkPrinterFieldsProps) => (
  <>
    <TextField
      label="IP address"
      placeholder="192.168.1.100"
      hint="It is on the page that the printer prints when you hold its feed button and switch it on."
      autoFocus
      autoComplete="off"
      {...form.field('address')}
    />
    <TextField label="Port" inputMode="numeric" {...form.field('port')} />
    {!isKnown && (
      <>
        <TextField
          label="Printer name"
          placeholder="Such as Counter or Kitchen"
          maxLength={60}
          {...form.field('name')}
        />
        <Segmented
          label="Paper width"
          options={PAPER_OPTIONS}
          value={form.values.paperSize}
          onChange={(paperSize) => form.set({ paperSize })}
        />
      </>
    )}
  </>
);
