// A download has the database to itself for a while. A tab that is opened meanwhile can only wait, and says for what.
const CHANNEL = 'vuno-pos-download';

/** Passes messages on to the tabs that listen, until `end` takes back the last one. */
export function tellOtherTabs() {
  const channel = new BroadcastChannel(CHANNEL);
  return {
    tell: (message: string | null): void => channel.postMessage(message),
    end(): void {
      channel.postMessage(null);
      channel.close();
    },
  };
}

/** Returns how to stop. */
export function hearOtherTabs(listener: (message: string | null) => void): () => void {
  const channel = new BroadcastChannel(CHANNEL);
  channel.onmessage = ({ data }: MessageEvent<string | null>) => listener(data);
  return () => channel.close();
}
