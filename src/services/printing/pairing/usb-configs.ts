// The settings to try on a new printer, the likeliest first.
import type { PaperSize } from '#platform/bridge/paper.ts';

export interface UsbConfig {
  id: string;
  label: string;
  profileId: string;
  paperSize: PaperSize;
  baudRate: number;
}

export type UsbSource = 'desktop_host' | 'desktop_host_raw' | 'web_serial_paired';

/**
 * The paper comes from the profile id, so no entry can name a profile and a paper that disagree.
 * An entry without a speed gets 9600.
 */
const config = (id: string, label: string, profileId: string, baudRate = 9600): UsbConfig => ({
  id,
  label,
  profileId,
  paperSize: paperOfProfile(profileId),
  baudRate,
});

/**
 * Looks for 58 anywhere in the id: xprinter_58mm gives 58mm, while escpos_chinese, which names no
 * width, falls to 80mm.
 */
export function paperOfProfile(profileId: string): PaperSize {
  return profileId.includes('58') ? '58mm' : '80mm';
}

/** The other settings fit any width. */
export const namesPaper = ({ profileId }: UsbConfig): boolean => /\d\dmm/.test(profileId);

const WIDE = 'XPrinter / Chinese — wide paper (most common)';
const NARROW = 'XPrinter — narrow paper (58mm)';
const CHINESE = 'Generic Chinese thermal printer';
const STANDARD = 'Standard ESC/POS (Epson-style)';

/**
 * The tuple type rules out an empty list, so the first setting can be read without a check.
 */
type Configs = readonly [UsbConfig, ...UsbConfig[]];

export const USB_AUTO_CONFIGS: Configs = [
  config('xp80-9600', WIDE, 'xprinter_80mm'),
  config('xp80-115200', 'XPrinter — wide paper, faster USB', 'xprinter_80mm', 115200),
  config('xp58-9600', NARROW, 'xprinter_58mm'),
  config('chinese-9600', CHINESE, 'escpos_chinese'),
  config('standard-9600', STANDARD, 'escpos_standard'),
  config('xp80-19200', 'XPrinter — wide paper @ 19200', 'xprinter_80mm', 19200),
  config('legacy-9600', 'Older thermal printer mode', 'escpos_legacy'),
];

/** For printers that have no speed. */
export const RAW_TEST_CONFIGS: Configs = [
  config('raw-xp80', WIDE, 'xprinter_80mm'),
  config('raw-xp58', NARROW, 'xprinter_58mm'),
  config('raw-chinese', CHINESE, 'escpos_chinese'),
  config('raw-standard', STANDARD, 'escpos_standard'),
];

/**
 * Both other sources share the list that tries several speeds. The raw settings still carry the
 * default 9600, since the field is required.
 */
export const getUsbTestConfigs = (source: UsbSource): Configs =>
  source === 'desktop_host_raw' ? RAW_TEST_CONFIGS : USB_AUTO_CONFIGS;
