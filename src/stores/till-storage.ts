import { createJSONStorage, type PersistStorage } from 'zustand/middleware';
import { durableStorage } from '#platform/durable-storage.ts';

/** Neither a power cut nor a full storage may cost a sale that is being rung up or waits. */
export const tillStorage = <State>() => createJSONStorage<State>(() => durableStorage);

/**
 * A tap on a product is shown before it is stored. A sale that begins, ends, is parked or resumed is stored at once:
 * one that is paid must not come back.
 */
export function cartStorage<State extends { saleId: string | null }>(): PersistStorage<State> | undefined {
  const storage = tillStorage<State>();
  let storedId: string | null = null;
  return (
    storage && {
      ...storage,
      setItem(name, value) {
        const { saleId } = value.state;
        if (saleId !== null && saleId === storedId) durableStorage.setJsonAfterFrame(name, value);
        else storage.setItem(name, value);
        storedId = saleId;
      },
    }
  );
}
