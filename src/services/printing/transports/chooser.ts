/** What the user picked in one of the browser's device choosers, or null when they closed it. */
export const unlessChooserClosed = <Device>(choice: Promise<Device>): Promise<Device | null> =>
  choice.catch((error) => {
    if (error instanceof Error && error.name === 'NotFoundError') return null;
    throw error;
  });
