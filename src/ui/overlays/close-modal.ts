import { createContext } from 'react';

/** Closes the modal around it as Escape does. */
export const CloseModal = createContext(() => {});
