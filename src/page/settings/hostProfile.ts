import { createContext } from 'react';

/** What the settings have to know of the program that they are shown in. */
export interface HostProfile {
  id: string;
  themes: {
    /** It has colours of its own that the conversation can take. */
    supportsEditor: boolean;
    /** What "Auto" follows. */
    autoSource: 'system' | 'editor';
  };
}

const desktopHostProfile: HostProfile = {
  id: 'desktop',
  themes: { supportsEditor: false, autoSource: 'system' },
};

export const HostProfileContext = createContext(desktopHostProfile);
