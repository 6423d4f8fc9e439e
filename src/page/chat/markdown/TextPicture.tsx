import { createContext, useContext, useEffect, useState, type ComponentProps, type ReactNode } from 'react';
import { Image } from 'lucide-react';
import { parseResponseFileLink } from '../../../protocol/responseFileLink.ts';
import { ForeignPicture } from '../../kit/ForeignPicture.tsx';
import { Icon } from '../../kit/Icon.tsx';
import { isWebAddress } from '../../kit/openExternal.ts';
import { workspaceRelativeLinkPath } from '../../state/workspacePaths.ts';
import './TextPicture.css';

/** The folder whose pictures a text can show. */
export const PictureFolder = createContext('');

type TextPictureProps = Pick<ComponentProps<'img'>, 'alt' | 'title' | 'width' | 'height'> & { src?: string };

/** A picture in what the agent writes, or in a document. */
export function TextPicture({ src = '', alt = '', ...props }: TextPictureProps) {
  if (isWebAddress(src)) return <WebPicture address={src} alt={alt} {...props} />;
  const missing = <MissingPicture title={src.slice(0, 200)}>{alt || 'Picture'}</MissingPicture>;
  if (/^data:image\//i.test(src)) return <ForeignPicture src={src} alt={alt} {...props} instead={missing} />;
  return <ProjectPicture link={src} alt={alt} {...props} missing={missing} />;
}

/** What the user has asked to see. A picture that comes back into view needn't be asked for again. */
const wantedAddresses = new Set<string>();

/** Whoever deceives the agent could make it write a secret into the address, so nothing is looked up unasked. */
function WebPicture({ address, alt, ...props }: TextPictureProps & { address: string }) {
  const [wanted, setWanted] = useState(() => (wantedAddresses.has(address) ? address : ''));
  const host = URL.canParse(address) ? new URL(address).host : address;
  if (wanted === address) {
    const failure = `${alt || 'Picture'}: nothing could be loaded from ${host}`;
    return (
      <ForeignPicture
        {...props}
        src={address}
        alt={alt}
        instead={<MissingPicture title={address}>{failure}</MissingPicture>}
      />
    );
  }
  return (
    <button
      type="button"
      className="missing-picture"
      title={address}
      onClick={event => {
        // It may stand in a link.
        event.preventDefault();
        wantedAddresses.add(address);
        setWanted(address);
      }}
    >
      <Icon of={Image} size={14} />
      {alt && <span className="missing-picture-words">{alt}</span>}
      <span className="missing-picture-host">Show picture from {host}</span>
    </button>
  );
}

interface ProjectPictureProps extends TextPictureProps {
  link: string;
  missing: ReactNode;
}

function ProjectPicture({ link, missing, ...props }: ProjectPictureProps) {
  const workspaceRoot = useContext(PictureFolder);
  const relativePath = workspaceRelativeLinkPath(parseResponseFileLink(link)?.path ?? '', workspaceRoot);
  const [data, setData] = useState('');
  useEffect(() => {
    if (!workspaceRoot || !relativePath) return;
    let isOver = false;
    orvanteelDesktop.readWorkspaceFile({ workspaceRoot, relativePath }).then(
      ({ image }) => !isOver && setData(image?.dataUrl ?? ''),
      // It has gone, or never was there.
      () => !isOver && setData(''),
    );
    return () => void (isOver = true);
  }, [workspaceRoot, relativePath]);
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
