// Before each test file, as the machine may have become busy since the first.
import { vi } from 'vitest';
import { HANG_MS, PATIENCE_MS } from './patience.ts';

vi.setConfig({ testTimeout: HANG_MS, hookTimeout: HANG_MS, expect: { poll: { timeout: PATIENCE_MS } } });
