import { createJSONStorage } from 'zustand/middleware';
import { durableStorage } from '#platform/durable-storage.ts';

/** Neither a power cut nor a full storage may cost a sale that is being rung up or waits. */
export const tillStorage = <State>() => createJSONStorage<State>(() => durableStorage);
