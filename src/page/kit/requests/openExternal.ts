export const isWebAddress = (address: string) => /^https?:\/\//i.test(address);

/** Opens a web address in the user's own browser. */
export async function openExternal(address: string) {
  try {
    const opened = await orvanteelDesktop.openExternal(address);
    if (!opened.ok) throw new Error(opened.error);
  } catch (error) {
    console.error('Could not open external link:', error);
  }
}
