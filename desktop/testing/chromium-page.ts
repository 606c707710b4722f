/*
 * Opens a page in Chromium and ties it to a DevTools session of its own, so that callers needn't
 * handle session ids. The first call takes the window Chromium started with; later ones create a
 * window. The page is handed out only after its event domains are enabled.
 */
import { devTools, post, send } from './chromium.ts';

interface TargetInfo {
  targetId: string;
  type: string;
  openerId?: string;
}

export interface ChromiumPage {
  targetId: string;
  send<Result = unknown>(method: string, params?: object): Promise<Result>;
  post(method: string, params?: object): void;
  on<Params>(event: string, listener: (params: Params) => void): void;
}

let isFirstWindowTaken = false;

/** Chromium starts with one window, which the host's first takes over. Windows that pages open are closed again. */
function takeFirstWindow(): Promise<TargetInfo> {
  // Set before anything is awaited, so a second window opened meanwhile creates its own.
  isFirstWindowTaken = true;
  return new Promise((resolve) => {
    // The listener stays for good and goes on closing pages that have an opener. For later windows
    // without one, `resolve` has no effect.
    devTools.on('Target.targetCreated', ({ targetInfo }: { targetInfo: TargetInfo }) => {
      if (targetInfo.type !== 'page') return;
      if (targetInfo.openerId) post('Target.closeTarget', { targetId: targetInfo.targetId });
      else resolve(targetInfo);
    });
    // Sent after listening, because Chromium answers by reporting the targets that already exist.
    post('Target.setDiscoverTargets', { discover: true });
  });
}

export async function openChromiumPage(): Promise<ChromiumPage> {
  const { targetId } = await (isFirstWindowTaken
    ? send<TargetInfo>('Target.createTarget', { url: 'about:blank', newWindow: true, background: true })
    : takeFirstWindow());
  const { sessionId } = await send<{ sessionId: string }>('Target.attachToTarget', { targetId, flatten: true });
  const page: ChromiumPage = {
    targetId,
    send: (method, params) => send(method, params, sessionId),
    post: (method, params) => post(method, params, sessionId),
    on: (event, listener) => devTools.on(`${sessionId} ${event}`, listener),
  };
  await Promise.all(['Page', 'Runtime', 'Inspector'].map((domain) => page.send(`${domain}.enable`)));
  return page;
}
