import { UserError } from '#lib/user-error.ts';
import { getDesktopHostApi } from './runtime.ts';

const LOOPBACK = /^(localhost|.+\.localhost|127(\.\d+){3}|\[::1\])$/;

/** For an address that came from outside: https, or plain http on this very machine. */
export function isSecureAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return protocol === 'https:' || (protocol === 'http:' && LOOPBACK.test(hostname));
}

/** Opens a secure address in the system's browser, with no way back to this page. Throws for any other. */
export async function openSecureAddress(address: string): Promise<void> {
  if (!isSecureAddress(address)) throw new UserError('This address is not secure, so it was not opened.');
  const { href } = new URL(address);
  const host = getDesktopHostApi();
  if (!host) return void globalThis.window?.open(href, '_blank', 'noopener,noreferrer');
  if (!(await host.openExternal(href)).ok) throw new UserError('Could not open the browser.');
}
