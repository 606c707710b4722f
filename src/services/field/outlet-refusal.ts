// Whether the cloud has said that Sales Reps don't run at the open outlet.
import { create } from 'zustand';

export const useSalesRepsOutletUnavailable = create<boolean>(() => false);

export const flagSalesRepsOutletUnavailableFromApi = (): void => useSalesRepsOutletUnavailable.setState(true);

export const resetSalesRepsOutletUnavailableFromApi = (): void => useSalesRepsOutletUnavailable.setState(false);
