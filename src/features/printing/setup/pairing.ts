import type { ReactNode } from 'react';
import type { Printer } from '#services/printing/types.ts';

/** What the wizard hands to the step of each way to connect. */
export interface Pairing {
  /** Goes on to the test page, or stays and fills `notice`. */
  pair(connect: () => Promise<Printer | null>): Promise<void>;
  busy: boolean;
  notice: ReactNode;
  /** The browser's list was closed: perhaps the printer was not on it. */
  noneChosen: boolean;
  onBack(): void;
  onClose(): void;
}
