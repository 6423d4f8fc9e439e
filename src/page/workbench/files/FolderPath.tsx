import { RevealedName } from '../../kit/text/RevealedName.tsx';
import './FolderPath.css';

/** Where a found file lies. In a narrow panel the beginning gives way: the end tells more. */
export const FolderPath = ({ path }: { path: string }) => (
  <span className="folder-path">
    <bdi>
      <RevealedName name={path} />
    </bdi>
  </span>
);
