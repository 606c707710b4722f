// A download has the database to itself for a while. A tab that is opened meanwhile can only wait, and says for what.
const CHANNEL = 'vuno-pos-downloads';

interface News {
  storeId: string;
  /** Null: it has ended. */
  message: string | null;
}

/** Passes messages on to the tabs that listen, until `end` takes back the last one. */
export function tellOtherTabs(storeId: string) {
  const channel = new BroadcastChannel(CHANNEL);
  const post = (message: News['message']) => channel.postMessage({ storeId, message } satisfies News);
  return {
    tell: (message: string): void => post(message),
    end(): void {
      post(null);
      channel.close();
    },
  };
}

/** Returns how to stop. */
export function hearOtherTabs(listener: (message: News['message'], storeId: string) => void): () => void {
  const channel = new BroadcastChannel(CHANNEL);
  channel.onmessage = ({ data: { message, storeId } }: MessageEvent<News>) => listener(message, storeId);
  return () => channel.close();
}
