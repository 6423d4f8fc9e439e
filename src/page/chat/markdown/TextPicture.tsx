import {
  createContext,
  useContext,
  useEffect,
  useState,
  useSyncExternalStore,
  type ComponentProps,
  type ReactNode,
} from 'react';
import { Image } from 'lucide-react';
import { parseResponseFileLink } from '../../../protocol/conversation/responseFileLink.ts';
import { ForeignPicture } from '../../kit/controls/ForeignPicture.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { LatestRequest } from '../../kit/requests/LatestRequest.ts';
import { isWebAddress } from '../../kit/requests/openExternal.ts';
import type { OpenFiles } from '../../state/workbench/openFiles.ts';
import { Store } from '../../state/store/store.ts';
import { workspaceRelativeLinkPath } from '../../state/data/workspacePaths.ts';
import './TextPicture.css';

/** The folder whose pictures a text can show. */
export const PictureFolder = createContext('');

/** Around a text whose pictures follow what happens on the disk. Those in a reply stay as they were when it came. */
export const PictureChanges = createContext<OpenFiles['onDiskChange']>(() => () => {});

type TextPictureProps = Pick<ComponentProps<'img'>, 'alt' | 'title' | 'width' | 'height'> & { src?: string };

/** A picture in what the agent writes, or in a document. */
export function TextPicture({ src = '', alt = '', ...props }: TextPictureProps) {
  if (isWebAddress(src)) return <WebPicture address={src} alt={alt} {...props} />;
  const missing = <MissingPicture title={src.slice(0, 200)}>{alt || 'Picture'}</MissingPicture>;
  if (/^data:image\//i.test(src)) return <ForeignPicture src={src} alt={alt} {...props} instead={missing} />;
  return <ProjectPicture link={src} alt={alt} {...props} missing={missing} />;
}

/** What the user has asked to see, by address: null while it is on its way, empty when it could not be had. */
const pictures = new Store<Record<string, string | null>>({});

async function loadPicture(address: string) {
  pictures.set({ [address]: null });
  const picture = await orvanteelWindow.fetchPicture(address).catch(error => {
    console.warn(`[Desktop] There is no picture from ${address}:`, error);
    return '';
  });
  pictures.set({ [address]: picture });
}

/** Whoever deceives the agent could make it write a secret into the address, so nothing is looked up unasked. */
function WebPicture({ address, alt, ...props }: TextPictureProps & { address: string }) {
  const read = () => pictures.get()[address];
  const picture = useSyncExternalStore(pictures.subscribe, read, read);
  const host = URL.canParse(address) ? new URL(address).host : address;
  const offer = (
    <button
      type="button"
      className="missing-picture"
      title={address}
      onClick={event => {
        // It may stand in a link.
        event.preventDefault();
        if (picture !== null) void loadPicture(address);
      }}
    >
      <Icon of={Image} size={14} />
      {alt && <span className="missing-picture-words">{alt}</span>}
      <span className="missing-picture-host">
        {picture === undefined && `Show picture from ${host}`}
        {picture === null && `Loading picture from ${host}…`}
        {typeof picture === 'string' && `Nothing could be loaded from ${host}. Try again`}
      </span>
    </button>
  );
  return picture ? <ForeignPicture {...props} src={picture} alt={alt} instead={offer} /> : offer;
}

interface ProjectPictureProps extends TextPictureProps {
  link: string;
  missing: ReactNode;
}

function ProjectPicture({ link, missing, ...props }: ProjectPictureProps) {
  const workspaceRoot = useContext(PictureFolder);
  const relativePath = workspaceRelativeLinkPath(parseResponseFileLink(link)?.path ?? '', workspaceRoot);
  const onDiskChange = useContext(PictureChanges);
  const [data, setData] = useState('');
  useEffect(() => {
    if (!workspaceRoot || !relativePath) return;
    const readings = new LatestRequest();
    const read = (keepsMissing = false) => {
      const isLatest = readings.begin();
      orvanteelDesktop.readWorkspaceFile({ workspaceRoot, relativePath }).then(
        ({ image }) => isLatest() && setData(image?.dataUrl ?? ''),
        // It has gone, or never was there.
        () => isLatest() && !keepsMissing && setData(''),
      );
    };
    read();
    const stop = onDiskChange(change => {
      if (change.workspaceRoot === workspaceRoot && change.concerns(relativePath)) read(change.keepsMissing);
    });
    return () => {
      readings.cancel();
      stop();
    };
  }, [workspaceRoot, relativePath, onDiskChange]);
  return data ? <ForeignPicture {...props} src={data} instead={missing} /> : missing;
}

/** Stands where a picture would. */
export function MissingPicture({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <span className="missing-picture" title={title}>
      <Icon of={Image} size={14} />
      {children}
    </span>
  );
}
