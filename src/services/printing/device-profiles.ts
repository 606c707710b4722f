// The printers built into payment handhelds.
import type { PrinterMetadata } from './types.ts';

/**
 * Required makes the picked fields compulsory, so a profile without notes does not type-check.
 */
type Capability = Required<
  Pick<PrinterMetadata, 'vendor' | 'driverKey' | 'paperSize' | 'cashDrawerSupport' | 'detectionConfidence' | 'notes'>
> & { displayName: string };

interface DevicePrinterProfile {
  capability: Capability;
  brandIncludes: string[];
  manufacturerIncludes: string[];
  modelIncludes: string[];
}

/**
 * Builds a profile from what sets a vendor apart. The lower-cased vendor serves as driver key and
 * as the brand and manufacturer fragment, so "PAX" gives "pax" three times.
 */
function profile(
  vendor: string,
  fields: Pick<Capability, 'displayName' | 'notes'> & Partial<Capability>,
  modelIncludes: string[],
): DevicePrinterProfile {
  const driverKey = vendor.toLowerCase();
  // The constant assertion keeps "58mm" and "medium" as literal types, which Capability asks for.
  const usual = { paperSize: '58mm', cashDrawerSupport: false, detectionConfidence: 'medium' } as const;
  // Later spreads win, so a vendor's own fields replace the usual ones. Sunmi ends with cash
  // drawer support and high confidence, while PAX keeps false and "medium".
  const capability = { vendor, driverKey, ...usual, ...fields };
  return { capability, brandIncludes: [driverKey], manufacturerIncludes: [driverKey], modelIncludes };
}

const PROFILES = [
  profile(
    'Sunmi',
    {
      displayName: 'Sunmi Built-In Printer',
      cashDrawerSupport: true,
      detectionConfidence: 'high',
      notes: 'Sunmi V-series handhelds expose thermal printers via the Sunmi Printer SDK.',
    },
    ['sunmi v2', 'sunmi-v2', 'sunmi_p2', 'sunmi t2', 'v2', 'v2 pro', 'v2s', 'p2', 't2'],
  ),
  profile(
    'PAX',
    {
      displayName: 'PAX Integrated Printer',
      notes: 'PAX A-series devices expose printers via the PAX Printer AIDL service.',
    },
    ['pax a77', 'pax a920', 'pax-a920', 'a77', 'a80', 'a920', 'a910'],
  ),
  profile(
    'Newland',
    {
      displayName: 'Newland Built-In Printer',
      notes: 'Newland N-series scanners/printers rely on the Newland SDK with proprietary intents.',
    },
    ['newland n910', 'newland n9', 'n910', 'n9'],
  ),
  profile(
    'Wiseasy',
    {
      displayName: 'Wiseasy Integrated Printer',
      notes: 'Wiseasy POS handhelds provide printer access through the Wiseasy device manager SDK.',
    },
    ['wiseasy p3', 'wiseasy p5', 'p3', 'p5'],
  ),
];

/**
 * Hands out copies, so a caller that changes a field does not alter PROFILES. The matching
 * fragments are left out.
 */
export const getKnownDevicePrinterProfiles = (): Capability[] => PROFILES.map(({ capability }) => ({ ...capability }));
