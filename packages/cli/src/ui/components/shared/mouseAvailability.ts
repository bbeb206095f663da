import { createContext } from 'react';

/**
 * Whether the interface may take the mouse. A terminal that reports it neither scrolls nor selects by
 * itself, so this is only true while the interface does both.
 */
export const MouseAvailability = createContext(false);
