import './ProjectName.css';

interface ProjectNameProps {
  name: string;
  /** Given where others have the same name. */
  place?: string;
}

export function ProjectName({ name, place }: ProjectNameProps) {
  if (!place) return name;
  return (
    <span className="project-name">
      <span>{name}</span> <span>{place}</span>
    </span>
  );
}
